/** The streamer's scenes at the service. Only one change of a scene is under way, since the service knows none in parts. */
import type { ApiFetch, ApiResult } from '#protocol/api-result.ts';
import { createInTurn, type InTurn } from '#shared/in-turn.ts';
import { filledText, finiteNumber, isRecord, listOf, recordOf } from '#shared/outside-data.ts';
import type { Scene } from '#shared/scene-schema/scene.ts';

export interface SceneRow {
  readonly id: number;
  readonly name: string | undefined;
  readonly scene: Scene;
  /** Milliseconds since the epoch: tells one version of the scene from the next. */
  readonly updatedAt: number | undefined;
}

export interface SceneList {
  readonly rows: readonly SceneRow[];
  /** All ids, also of rows that can't be read. */
  readonly ids: readonly number[];
  readonly activeId: number | undefined;
}

export type Written = SceneRow | 'same' | 'unanswered' | Refused;

/** The service has no such scene, or doesn't take the change, and another try gets the same. */
export interface Refused {
  /** What the service says of it. */
  readonly refused: string;
}

export type ServiceScenes = ReturnType<typeof createServiceScenes>;

export function createServiceScenes(apiFetch: ApiFetch) {
  const turns = new Map<number, InTurn>();
  const inTurnFor = (id: number) => {
    const turn = turns.get(id) ?? createInTurn();
    turns.set(id, turn);
    return turn;
  };

  const write = async (row: SceneRow, scene: Scene): Promise<Written> => {
    const { id, name } = row;
    const body = { scene, ...(name !== undefined && { name }) };
    const answer = await apiFetch(pathOf(id), { method: 'PUT', body });
    if (!answer.ok) return failure(answer);
    const { scene: written, updatedAt } = recordOf(answer.data);
    return { ...row, scene, updatedAt: finiteNumber(recordOf(written).updatedAt) ?? finiteNumber(updatedAt) };
  };

  return {
    /** Nothing when the service doesn't tell. */
    async list(): Promise<SceneList | undefined> {
      const { ok, data } = await apiFetch('/api/streaming/scenes');
      if (!ok || !isRecord(data)) return undefined;
      const scenes = listOf(data.scenes).map(recordOf);
      return {
        rows: scenes.flatMap((row) => readRow(row) ?? []),
        ids: scenes.flatMap(({ id }) => finiteNumber(id) ?? []),
        activeId: finiteNumber(data.activeId),
      };
    },
    async read(id: number): Promise<SceneRow | undefined> {
      const { ok, data } = await apiFetch(pathOf(id));
      return ok ? readRow({ ...recordOf(data), id }) : undefined;
    },
    /** `change` gets the scene as it is now, and answers the same object when there is nothing to change. */
    edit: (id: number, change: (row: SceneRow) => Scene): Promise<Written> =>
      inTurnFor(id)(async () => {
        const answer = await apiFetch(pathOf(id));
        if (!answer.ok) return failure(answer);
        const row = readRow({ ...recordOf(answer.data), id });
        if (!row) return { refused: 'no scene' };
        const scene = change(row);
        return scene === row.scene ? 'same' : write(row, scene);
      }),
    activate: (id: number) => apiFetch(`${pathOf(id)}/activate`, { method: 'POST', body: {} }),
  };
}

const pathOf = (id: number) => `/api/streaming/scenes/${encodeURIComponent(id)}`;

/** Signed out, too slow, too often: another try may succeed. */
const PASSING = [401, 408, 429];

function failure({ status, data }: ApiResult): Refused | 'unanswered' {
  const isFinal = status >= 400 && status < 500 && !PASSING.includes(status);
  return isFinal ? { refused: filledText(recordOf(data).error) ?? `status ${status}` } : 'unanswered';
}

/** Nothing for a scene without the parts that every scene has. */
export function readRow({ id, name, scene, updatedAt }: Readonly<Record<string, unknown>>): SceneRow | undefined {
  const number = finiteNumber(id);
  const isScene = isRecord(scene) && Array.isArray(scene.sources) && scene.sources.every(hasId);
  if (number === undefined || !isScene) return undefined;
  // What the sources hold is checked where they are compiled.
  const body = scene as unknown as Scene;
  return { id: number, name: filledText(name), scene: body, updatedAt: finiteNumber(updatedAt) };
}

const hasId = (source: unknown) => isRecord(source) && typeof source.id === 'string';

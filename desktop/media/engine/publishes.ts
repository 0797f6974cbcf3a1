/** The streams that this PC receives at the moment, and what each of them is for. */
import type { SwitcherHost } from './parts.ts';
import type { PublishRoute } from './publish-route.ts';

export interface Publish {
  readonly id: string;
  readonly path: string;
  readonly route: PublishRoute;
}

export class Publishes {
  readonly #byId = new Map<string, Publish>();

  /** Also gives a stream that has begun before another route. */
  set(publish: Publish): void {
    this.#byId.set(publish.id, publish);
  }

  has(id: string): boolean {
    return this.#byId.has(id);
  }

  /** Returns the ended stream. */
  remove(id: string): Publish | undefined {
    const publish = this.#byId.get(id);
    this.#byId.delete(id);
    return publish;
  }

  clear(): void {
    this.#byId.clear();
  }

  get streamerObs(): Publish | undefined {
    return this.#find(({ route }) => isStreamerObs(route));
  }

  /** The OBS that goes out without the switcher, if there is one. */
  get plainObs(): Publish | undefined {
    return this.#find(({ route }) => route.to === 'plain');
  }

  /** What becomes the program if there is none. */
  get next(): Publish | undefined {
    return this.#find(({ route }) => route.to === 'program' || route.to === 'plain');
  }

  get hasSourceA(): boolean {
    return this.#find(({ route }) => route.to === 'switcher' && route.role === 'A') !== undefined;
  }

  /** Whether this source of the switcher sends a picture. The phone's stream beside the studio doesn't count. */
  hasPictureOf(role: string): boolean {
    const isPictureOf = ({ route }: Publish) =>
      route.to === 'switcher' && route.channel !== 'health' && route.role === role;
    return this.#find(isPictureOf) !== undefined;
  }

  handSourcesTo(switcher: Pick<SwitcherHost, 'onRolePublish'>): void {
    for (const { id, route } of this.#byId.values()) {
      if (route.to === 'switcher') switcher.onRolePublish(id, route.role, route.channel);
    }
  }

  #find(isWanted: (publish: Publish) => boolean): Publish | undefined {
    return [...this.#byId.values()].find(isWanted);
  }
}

export function isStreamerObs(route: PublishRoute): boolean {
  return route.to === 'plain' || (route.to === 'switcher' && route.isStreamerObs);
}

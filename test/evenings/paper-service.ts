/** The service on paper: the stand-in's own answers, given without a network, and its bad days. */
import { recordOf } from '#shared/outside-data.ts';
import type { WebRequest, WebResponse } from '#platform/shell/shell.ts';
import { findRoute, newState, type ServiceState } from '../../dev/service/routes.ts';

export type ServiceMood = 'answering' | 'slow' | 'failing' | 'silent';

const RELAY_STATUS = '/api/streaming/relay/status';
const TAKES_MS = { answering: 20, slow: 4000, failing: 20, silent: 30_000 };

export class PaperService {
  readonly state: ServiceState = newState();
  mood: ServiceMood = 'answering';
  /** What the streamer wants of the delay, set on the phone. It comes with the relay's status. */
  #delay: object | undefined;
  /** When the app first read it; 0 when there was nothing to read. */
  delayReadAt: number | undefined = 0;
  /** The latest good answer to each path since the app's start. */
  readonly answers = new Map<string, string>();

  get isDelayAsked(): boolean {
    return this.#delay !== undefined;
  }

  askForDelay(block: object): void {
    this.#delay = block;
    this.delayReadAt = undefined;
  }

  readonly request = async (url: string, { method, headers, body }: WebRequest): Promise<WebResponse> => {
    const { mood } = this;
    await new Promise((resolve) => setTimeout(resolve, TAKES_MS[mood]));
    if (mood === 'silent') throw new Error('nothing has arrived for too long');
    if (mood === 'failing') return { status: 503, body: '' };
    const { pathname: path, searchParams: query } = new URL(url);
    const request = { method, path, query, headers, body: body && (JSON.parse(body) as unknown), at: Date.now() };
    const answer = findRoute(request)?.answer(this.state) ?? new Response(null, { status: 404 });
    const text = await answer.text();
    if (answer.ok) this.answers.set(path, text);
    if (path !== RELAY_STATUS || !this.#delay) return { status: answer.status, body: text };
    this.delayReadAt ??= Date.now();
    return { status: answer.status, body: JSON.stringify({ ...recordOf(JSON.parse(text)), delay: this.#delay }) };
  };
}

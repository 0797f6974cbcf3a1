/** A minimal obs-websocket 5 client, with which a test sends requests to an OBS and sees its events. */
import { createHash, randomUUID } from 'node:crypto';
import { WebSocket } from 'ws';
import { recordOf } from '#shared/outside-data.ts';

export type ObsData = Readonly<Record<string, unknown>>;

export interface ObsEvent {
  readonly eventType: string;
  readonly eventData: ObsData;
}

export interface ObsConnection {
  /** All events since the connection was made, oldest first. */
  readonly events: readonly ObsEvent[];
  /** Fails with the code and comment of OBS when it refuses, and when OBS goes away or hangs. */
  request(type: string, data?: ObsData): Promise<ObsData>;
  close(): void;
}

interface Message {
  readonly op: number;
  readonly d: ObsData;
}

const ANSWER_MS = 10_000;
const op = { hello: 0, identify: 1, identified: 2, event: 5, request: 6, response: 7 };

function parse(text: string): Message {
  const message = recordOf(JSON.parse(text));
  return { op: Number(message.op), d: recordOf(message.d) };
}

const sha256 = (text: string) => createHash('sha256').update(text).digest('base64');

function authentication(hello: ObsData, password: string): string | undefined {
  const { salt, challenge } = recordOf(hello.authentication);
  if (typeof salt !== 'string' || typeof challenge !== 'string') return undefined;
  return sha256(sha256(password + salt) + challenge);
}

/** An OBS whose window hangs keeps its connections and answers nothing, so each wait has an end of its own. */
async function inTime<Answer>(answer: Promise<Answer>, what: string): Promise<Answer> {
  let timer: NodeJS.Timeout | undefined;
  const tooLate = new Promise<never>((_, reject) => {
    timer = setTimeout(() => reject(new Error(`${what}: OBS gave no answer within ${ANSWER_MS} ms`)), ANSWER_MS);
  });
  return Promise.race([answer, tooLate]).finally(() => clearTimeout(timer));
}

export interface ObsAddress {
  readonly port: number;
  readonly password: string;
  /** Bit mask of the kinds of events to get; by default all but those that come many times a second. */
  readonly eventSubscriptions?: number;
}

export function connectObs({ port, password, eventSubscriptions }: ObsAddress): Promise<ObsConnection> {
  const socket = new WebSocket(`ws://127.0.0.1:${port}`);
  const events: ObsEvent[] = [];
  const pending = new Map<string, { resolve(data: ObsData): void; reject(error: Error): void }>();

  const send = (code: number, d: ObsData) => socket.send(JSON.stringify({ op: code, d }));

  const request = (requestType: string, requestData: ObsData = {}) => {
    const answer = new Promise<ObsData>((resolve, reject) => {
      if (socket.readyState !== WebSocket.OPEN) throw new Error(`${requestType}: OBS is gone`);
      const requestId = randomUUID();
      pending.set(requestId, { resolve, reject });
      send(op.request, { requestType, requestId, requestData });
    });
    return inTime(answer, requestType);
  };

  const onResponse = ({ requestId, requestType, requestStatus, responseData }: ObsData) => {
    const caller = pending.get(String(requestId));
    pending.delete(String(requestId));
    if (recordOf(requestStatus).result === true) caller?.resolve(recordOf(responseData));
    else caller?.reject(new Error(`${String(requestType)}: ${JSON.stringify(requestStatus)}`));
  };

  const connection = new Promise<ObsConnection>((resolve, reject) => {
    socket.on('error', reject);
    socket.on('close', (code, reason) => {
      const error = new Error(`OBS closed the connection: ${code} ${reason.toString()}`);
      reject(error);
      for (const caller of pending.values()) caller.reject(error);
      pending.clear();
    });
    socket.on('message', (raw: Buffer) => {
      const { op: code, d } = parse(raw.toString());
      if (code === op.hello) {
        send(op.identify, { rpcVersion: 1, authentication: authentication(d, password), eventSubscriptions });
      } else if (code === op.identified) {
        resolve({ events, request, close: () => socket.close() });
      } else if (code === op.event) {
        events.push({ eventType: String(d.eventType), eventData: recordOf(d.eventData) });
      } else if (code === op.response) {
        onResponse(d);
      }
    });
  });
  return inTime(connection, 'Connecting').catch((error: unknown) => {
    socket.terminate();
    throw error;
  });
}

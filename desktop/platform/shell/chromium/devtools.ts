/**
 * Sends commands to Chromium over its DevTools protocol. One connection carries a session for the browser and a session
 * for each page. Each message is a JSON text that ends with a NUL character.
 */
import type { Readable, Writable } from 'node:stream';
import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping.js';

type Commands = ProtocolMapping.Commands;
type Events = ProtocolMapping.Events;

export interface DevToolsSession {
  send<Method extends keyof Commands>(
    method: Method,
    ...params: Commands[Method]['paramsType']
  ): Promise<Commands[Method]['returnType']>;
  /** Ignores the result, even if the command fails. */
  tell<Method extends keyof Commands>(method: Method, ...params: Commands[Method]['paramsType']): void;
  on<Name extends keyof Events>(event: Name, listener: (params: Events[Name][0]) => void): void;
  /** Called when the page or the whole browser has closed. */
  onEnd(listener: () => void): void;
}

export interface DevTools extends DevToolsSession {
  /** If the page is gone, the returned session has already ended. */
  session(id: string): DevToolsSession;
}

/** `result` and `params` are `never`, because only the command's sender or the event's listener knows their types. */
interface Message {
  readonly id?: number;
  readonly result: never;
  readonly error?: { readonly message: string };
  readonly method?: string;
  readonly params: never;
  readonly sessionId?: string;
}

interface Sent {
  readonly method: string;
  readonly resolve: (result: never) => void;
  readonly reject: (error: Error) => void;
}

interface Line extends DevToolsSession {
  receive(message: Message): void;
  end(): void;
}

export function connectDevTools(output: Writable, input: Readable): DevTools {
  const lines = new Map<string | undefined, Line>();
  let lastId = 0;

  const openLine = (sessionId?: string): Line => {
    const line = createLine((method, params) => {
      lastId += 1;
      output.write(`${JSON.stringify({ id: lastId, method, params, sessionId })}\0`);
      return lastId;
    });
    lines.set(sessionId, line);
    return line;
  };

  const browser = openLine();
  browser.on('Target.attachedToTarget', ({ sessionId }) => openLine(sessionId));
  browser.on('Target.detachedFromTarget', ({ sessionId }) => {
    lines.get(sessionId)?.end();
    lines.delete(sessionId);
  });

  readTexts(input, (text) => {
    const message = JSON.parse(text) as Message;
    lines.get(message.sessionId)?.receive(message);
  });
  input.on('close', () => {
    for (const line of lines.values()) line.end();
  });
  // The connection closes after an error, and that ends all sessions.
  for (const end of [output, input]) end.on('error', () => undefined);

  return { ...browser, session: (id) => lines.get(id) ?? createEndedLine() };
}

/**
 * `write` sends a command and returns its id. No id may occur twice, not even in different sessions, because Chromium
 * sends some errors of a page's command to the browser's session.
 */
function createLine(write: (method: string, params: unknown) => number): Line {
  const unanswered = new Map<number, Sent>();
  const listeners = new Map<string, Array<(params: never) => void>>();
  const endListeners: Array<() => void> = [];
  let hasEnded = false;

  const line: Line = {
    send: (method, ...[params]) =>
      new Promise((resolve, reject) => {
        if (hasEnded) return reject(new Error(`${method}: the page is gone`));
        unanswered.set(write(method, params), { method, resolve, reject });
      }),
    tell: (method, ...params) => void line.send(method, ...params).catch(() => undefined),
    on: (event, listener) => void listeners.set(event, [...(listeners.get(event) ?? []), listener]),
    onEnd(listener) {
      if (hasEnded) listener();
      else endListeners.push(listener);
    },
    receive({ id, result, error, method = '', params }) {
      if (id === undefined) {
        for (const listener of listeners.get(method) ?? []) listener(params);
        return;
      }
      const sent = unanswered.get(id);
      unanswered.delete(id);
      if (error) sent?.reject(new Error(`${sent.method}: ${error.message}`));
      else sent?.resolve(result);
    },
    end() {
      hasEnded = true;
      for (const sent of unanswered.values()) sent.reject(new Error(`${sent.method}: the page is gone`));
      unanswered.clear();
      for (const listener of endListeners.splice(0)) listener();
    },
  };
  return line;
}

function createEndedLine(): Line {
  const line = createLine(() => 0);
  line.end();
  return line;
}

function readTexts(input: Readable, onText: (text: string) => void): void {
  let parts: Buffer[] = [];
  input.on('data', (chunk: Buffer) => {
    let start = 0;
    for (let end = chunk.indexOf(0); end >= 0; end = chunk.indexOf(0, start)) {
      onText(Buffer.concat([...parts, chunk.subarray(start, end)]).toString());
      parts = [];
      start = end + 1;
    }
    if (start < chunk.length) parts.push(chunk.subarray(start));
  });
}

/** Viewers see this card when every source is gone, and while a delay fills up if the streamer has no own card. */
import { readFileSync } from 'node:fs';
import { sharedFile } from '#platform/os/app-folders.ts';
import { startFfmpeg } from '#platform/os/ffmpeg.ts';
import { errorText } from '#shared/error-text.ts';
import { fitConnectionCardArgs } from '#shared/irl/cards/connection-card.ts';
import { parseFlvFile, type FlvTag } from '#shared/irl/flv.ts';
import type { CompositeCanvas } from '#shared/irl/source-switcher.ts';

/** A card usually takes a few seconds. */
const RENDER_LIMIT_MS = 60_000;

export interface ConnectionLostCard {
  readonly path: string;
  readonly builtIn: readonly FlvTag[];
  /** The first request for a size takes a few seconds. */
  readonly fitTo: (canvas: CompositeCanvas) => Promise<readonly FlvTag[]>;
}

export function loadConnectionLostCard(): ConnectionLostCard {
  const rendered = new Map<string, Promise<readonly FlvTag[]>>();
  let cardPath = '';
  let builtIn: readonly FlvTag[] = [];
  try {
    cardPath = sharedFile('irl', 'cards', 'assets', 'connection-lost.flv');
    builtIn = parseFlvFile(readFileSync(cardPath));
    console.log(`[irl-desktop] loaded Connection Lost card: ${builtIn.length} tags`);
  } catch (error) {
    console.warn(`[irl-desktop] card load failed (FB shows nothing): ${errorText(error)}`);
  }

  return {
    path: cardPath,
    builtIn,
    fitTo(canvas) {
      const size = `${canvas.width}x${canvas.height}`;
      const card = rendered.get(size) ?? render(cardPath, canvas);
      rendered.set(size, card);
      // The app tries again when it next needs a card of this size.
      card.catch(() => rendered.delete(size));
      return card;
    },
  };
}

/** A temporary file would stay behind if the app ended during the render. */
async function render(cardPath: string, canvas: CompositeCanvas): Promise<readonly FlvTag[]> {
  return parseFlvFile(await outputOf(fitConnectionCardArgs(cardPath, 'pipe:1', canvas)));
}

function outputOf(args: readonly string[]): Promise<Buffer> {
  return new Promise((resolve, reject) => {
    const output: Buffer[] = [];
    let lastLine = '';
    const ffmpeg = startFfmpeg({
      args,
      pipeOutput: true,
      isBackground: true,
      onLine: (line) => (lastLine = line),
      onExit({ code, launchError }) {
        if (code === 0) void isRead.then(() => resolve(Buffer.concat(output)));
        else reject(new Error(launchError ?? (lastLine || `ffmpeg exited code=${code}`)));
      },
    });
    // The last bytes of the card may arrive after ffmpeg has ended.
    const isRead = new Promise((closed) =>
      ffmpeg.output?.on('data', (data: Buffer) => output.push(data)).once('close', closed),
    );
    setTimeout(() => ffmpeg.kill(), RENDER_LIMIT_MS).unref();
  });
}

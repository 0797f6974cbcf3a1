/**
 * Tries the app's music controls with a real player on a Windows PC: `node test/music/try-on-windows.mjs` while a song
 * plays. The script changes the volume, pauses the song and plays on. Each line that it prints should begin with "ok".
 */
import { spawn } from 'node:child_process';
import { createInterface } from 'node:readline';
import { setTimeout as sleep } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';

const script = fileURLToPath(new URL('../../desktop/main/local-media/helper/media-local-helper.ps1', import.meta.url));
const args = ['-NoProfile', '-NonInteractive', '-NoLogo', '-ExecutionPolicy', 'Bypass', '-File', script, '1000'];
const helper = spawn(process.env.VESK_MEDIA_HELPER ?? 'powershell.exe', args, { stdio: ['pipe', 'pipe', 'inherit'] });
helper.once('exit', (code) => console.log(code === 0 ? 'ok' : 'WRONG', 'ended with', code));

/** The messages of the app's helper script. @type {Record<string, any>[]} */
const frames = [];
createInterface(helper.stdout).on('line', (line) => {
  const frame = JSON.parse(line);
  if (frame.t === 'error') console.log('WRONG', frame.message);
  frames.push(frame);
});

/**
 * Waits for a message of the helper, and prints it beside the text `what`.
 * @param {string} what
 * @param {(frame: Record<string, any>) => unknown} isIt
 */
async function see(what, isIt) {
  for (let tries = 0; tries < 100; tries += 1) {
    const frame = frames.findLast(isIt);
    if (frame) {
      console.log('ok', what, JSON.stringify(frame).slice(0, 300));
      return frame;
    }
    await sleep(100);
  }
  console.log('WRONG', what, 'did not come');
  return {};
}

let id = 0;
/** @param {Record<string, unknown>} command */
function ask(command) {
  id += 1;
  const asked = id;
  helper.stdin.write(`${JSON.stringify({ ...command, id: asked })}\n`);
  return see(String(command.cmd), (frame) => frame.id === asked && frame.ok);
}

await see('ready', ({ t }) => t === 'ready');
const { snap } = await see('a song with its position', (frame) => frame.snap?.title && frame.snap.positionAt > 0);
const session = snap?.id ?? '';
await ask({ cmd: 'sessions' });
await ask({ cmd: 'art', session, maxBytes: 1000 });
const { audio = [] } = await ask({ cmd: 'audioSessions' });
const name = session.toLowerCase().replace(/\.exe$/, '');
const { pid, volume } =
  audio.find((/** @type {{ name: string }} */ row) => row.name.toLowerCase() === name) ?? audio[0];
await ask({ cmd: 'setVolume', pid, volume: 0.25 });
await sleep(2000);
await ask({ cmd: 'setVolume', pid, volume });
await ask({ cmd: 'control', session, verb: 'pause' });
await see('the pause', (frame) => frame.snap?.status === 'Paused');
await ask({ cmd: 'seek', session, position: 0 });
await ask({ cmd: 'control', session, verb: 'play' });
frames.length = 0;
await see('the start of the song', (frame) => frame.snap?.status === 'Playing' && frame.snap.position < 5);
helper.stdin.end();

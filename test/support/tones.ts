/** Finds out which tones can be heard in the audio tracks of a recording or a live stream. */
import { execFile } from 'node:child_process';
import { promisify } from 'node:util';

const run = promisify(execFile);
const SAMPLE_RATE = 16_000;
/** The inputs of OBS that tests use have a loudness of 0.2. */
const AUDIBLE = 0.05;

/** Looks for the tones `hz` in each track. Only the second between 1 s and 2 s of the recording counts. */
export async function readTones(
  source: string,
  trackCount: number,
  hz: readonly number[],
  input: readonly string[] = [],
): Promise<number[][]> {
  const merged = Array.from({ length: trackCount }, (_, track) => `[0:a:${track}]pan=mono|c0=c0[${track}]`);
  const inputs = Array.from({ length: trackCount }, (_, track) => `[${track}]`).join('');
  const filter = `${merged.join(';')};${inputs}amerge=inputs=${trackCount},aresample=${SAMPLE_RATE}`;
  const output = ['-filter_complex', filter, '-ss', '1', '-t', '1'];
  const samples = await decode(source, output, input);
  return Array.from({ length: trackCount }, (_, track) => {
    const sound = samples.filter((_sample, index) => index % trackCount === track);
    return hz.filter((tone) => isHeard(sound, tone));
  });
}

/** 0 if the tone can't be heard. The loudest tenth of a second counts, because OBS leaves gaps on a busy machine. */
export async function readLoudness(source: string, hz: number): Promise<number> {
  const sound = await decode(source, ['-map', '0:a', '-ac', '1', '-ar', String(SAMPLE_RATE)]);
  const loudest = Math.max(0, ...tenths(sound).map((tenth) => amplitude(tenth, hz)));
  return loudest > AUDIBLE ? loudest : 0;
}

async function decode(source: string, output: readonly string[], input: readonly string[] = []): Promise<Float32Array> {
  const args = ['-v', 'fatal', '-nostdin', ...input, '-i', source, ...output, '-f', 'f32le', 'pipe:1'];
  const limits = { maxBuffer: 64 * 1024 * 1024, timeout: 20_000 };
  const { stdout } = await run('ffmpeg', args, { encoding: 'buffer', ...limits });
  return new Float32Array(new Uint8Array(stdout).buffer);
}

/** Half of the time is enough, because OBS leaves gaps in the sound on a busy machine. */
function isHeard(sound: Float32Array, hz: number): boolean {
  return tenths(sound).filter((tenth) => amplitude(tenth, hz) > AUDIBLE).length > 5;
}

function tenths(sound: Float32Array): Float32Array[] {
  const length = SAMPLE_RATE / 10;
  const count = Math.floor(sound.length / length);
  return Array.from({ length: count }, (_, index) => sound.subarray(index * length, (index + 1) * length));
}

function amplitude(sound: Float32Array, hz: number): number {
  const angle = (2 * Math.PI * hz) / SAMPLE_RATE;
  const inPhase = sound.reduce((sum, sample, index) => sum + sample * Math.cos(angle * index), 0);
  const quadrature = sound.reduce((sum, sample, index) => sum + sample * Math.sin(angle * index), 0);
  return (2 * Math.hypot(inPhase, quadrature)) / sound.length;
}

/** Measures how much processor time and memory a server needs under load, and how late its readers get the stream. */
import { setTimeout as sleep } from 'node:timers/promises';
import type { Load, Received } from './load.ts';
import { cpuSeconds, residentMegabytes } from './process-cost.ts';

const SETTLE_MS = 500;

interface Sample {
  readonly cpu: number;
  readonly seconds: number;
  readonly memoryMb: number;
  readonly received: Received;
}

export interface Figures {
  /** In percent of one core. */
  readonly cpuPercent: number;
  readonly memoryMb: number;
  readonly medianMs: number;
  readonly p99Ms: number;
  readonly lost: number;
}

export async function sample(pid: number, load: Load, measureMs: number): Promise<Sample> {
  await sleep(SETTLE_MS);
  await load.collect();
  const cpuBefore = cpuSeconds(pid);
  const begin = performance.now();
  await sleep(measureMs);
  const cpu = cpuSeconds(pid) - cpuBefore;
  const seconds = (performance.now() - begin) / 1000;
  return { cpu, seconds, memoryMb: residentMegabytes(pid), received: await load.collect() };
}

/** Measures each subject twice, in the order A B B A, so that other programs slow all of them down alike. */
export async function measureInTurn<Subject>(
  subjects: readonly Subject[],
  sampleOf: (subject: Subject) => Promise<Sample>,
): Promise<Figures[]> {
  const samples = new Map<Subject, Sample[]>(subjects.map((subject) => [subject, []]));
  for (const subject of [...subjects, ...subjects.toReversed()]) samples.get(subject)!.push(await sampleOf(subject));
  return [...samples.values()].map(figuresOf);
}

function figuresOf(samples: readonly Sample[]): Figures {
  const ages = samples.flatMap(({ received }) => received.ages).toSorted((a, b) => a - b);
  return {
    cpuPercent: (100 * sum(samples.map(({ cpu }) => cpu))) / sum(samples.map(({ seconds }) => seconds)),
    memoryMb: Math.max(...samples.map(({ memoryMb }) => memoryMb)),
    medianMs: median(ages),
    p99Ms: ages[Math.floor(ages.length * 0.99)] ?? NaN,
    lost: sum(samples.map(({ received }) => received.lost)),
  };
}

export function median(values: readonly number[]): number {
  return values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)] ?? NaN;
}

export function sum(values: readonly number[]): number {
  return values.reduce((total, value) => total + value, 0);
}

export const FIGURE_TITLES = cells(
  'CPU, % of a core',
  'memory, MB',
  'latency median, ms',
  'latency 99th, ms',
  'messages lost',
);

/** If `other` is given, each cell shows the values of both. */
export function figureCells(figures: Figures, other: Figures | undefined): string {
  const compared = (['cpuPercent', 'memoryMb', 'medianMs', 'p99Ms'] as const).map((name) => {
    const value = figures[name].toFixed(1);
    return other ? `${value} / ${other[name].toFixed(1)} = ${(figures[name] / other[name]).toFixed(2)}` : value;
  });
  return cells(...compared, other ? `${figures.lost} / ${other.lost}` : `${figures.lost}`);
}

function cells(...texts: string[]): string {
  return texts.map((text) => text.padStart(21)).join('  ');
}

/**
 * Plays a long evening of a streamer with the real app: `npm run soak`. OBS and the phone come and go, processes are
 * killed, and the platforms and the service fail.
 */
import { rmSync } from 'node:fs';
import { setTimeout as sleep } from 'node:timers/promises';
import { expect, onTestFinished, test } from 'vitest';
import { recordOf } from '#shared/outside-data.ts';
import { seededRandom } from '#shared/testing/random.ts';
import { residentMegabytes } from '../../dev/bench/support/process-cost.ts';
import type { ReceivedStream } from '../../dev/sinks/received-stream.ts';
import { startService, type Trouble } from '../../dev/service/service.ts';
import { startSink } from '../../dev/sinks/sink.ts';
import { startApp } from '../support/app.ts';
import { eventually } from '../support/eventually.ts';
import { decode } from '../support/media.ts';
import { platformsAt } from '../support/platforms.ts';
import { temporaryFolder } from '../support/temporary-folder.ts';
import { Source } from './source.ts';

const MINUTES = Number(process.env.MINUTES ?? 30);
const SEED = Number(process.env.SEED ?? 1);
/** The app may wait long before it tries again to reach a platform, and a busy machine adds some time. */
const PATIENCE_MS = 90_000;
const OFF_AIR_MS = 10_000;
const SIZES = ['640x360', '640x360', '480x270', '360x640'] as const;
/** From the middle third of the test to the last. Some growth is normal, because caches fill up. */
const STEADY_GROWTH = 1.25;

test(
  'the app breaks no rule during the evening and needs no more memory at its end',
  async () => {
    const random = seededRandom(SEED);
    const begin = Date.now();
    const tell = (what: string) =>
      process.stdout.write(`${((Date.now() - begin) / 1000).toFixed(0).padStart(5)} s  ${what}\n`);

    const service = await startService();
    const sinks = [await startSink({ recordTo: temporaryFolder() }), await startSink({ recordTo: temporaryFolder() })];
    const phoneRelay = await startSink();
    const app = await startApp({ service, args: ['--hidden'] });
    const obs = new Source('OBS', app.ingestUrl);
    const phone = new Source('the phone', `rtmp://127.0.0.1:${phoneRelay.port}/live/phone`);
    onTestFinished(async () => {
      await Promise.all([
        obs.end(),
        phone.end(),
        service.close(),
        ...[...sinks, phoneRelay].map((sink) => sink.kill()),
      ]);
    });
    service.state.destinations = platformsAt(sinks);
    service.state.relayStatus = { enabled: false, shared: { reconnectGraceSec: 30 } };
    service.state.studioKey = { host: '127.0.0.1', rtmpPort: phoneRelay.port, studioKey: 'phone' };
    await eventually(async () => (await app.ask('typeof zorv')) === 'object');
    const pidOf = (...words: readonly string[]) => {
      const line = app.processes().find((process) => words.every((word) => process.includes(word)));
      return line === undefined ? undefined : Number(line.split(' ')[0]);
    };

    const wrongs: string[] = [];
    /** The test goes on after a fault, so that a single run shows all faults. */
    const blame = (wrong: string) => {
      disturb();
      if (wrongs.at(-1) === wrong) return;
      wrongs.push(wrong);
      tell(`WRONG: ${wrong}\n${app.log().split('\n').slice(-40).join('\n')}`);
    };

    // Platforms may get the broadcast after Go Live or "Start Streaming" in OBS, and until `offAirBy` after a Stop.
    const asked = { goLive: false, obs: false, offAirBy: 0 };
    /** When something last disturbed the broadcast, for example a crash. */
    let calmSince = begin;
    const disturb = () => void (calmSince = Date.now());
    /** The platforms that take no data now, by their number. */
    const inTrouble = new Set<number>();

    const goLive = async () => {
      const wasLive = asked.goLive;
      if (!wasLive) disturb();
      asked.goLive = true; // The broadcast may begin before the app answers.
      const { ok, error } = recordOf(await app.ask('zorv.golive.start()'));
      if (ok === true) return;
      asked.goLive = wasLive;
      tell(`Go Live is refused: ${String(error)}`);
    };
    const stop = async () => {
      await app.ask('zorv.golive.stop()');
      Object.assign(asked, { goLive: false, obs: false, offAirBy: Date.now() + OFF_AIR_MS });
    };
    const startObs = () => {
      asked.obs ||= !obs.isOn;
      return obs.start(random.pick(SIZES));
    };
    /** The app gets some time to show another source. */
    const leave = (happen: () => unknown) => () => {
      disturb();
      return happen();
    };
    const kill = (...words: readonly string[]) => {
      const pid = pidOf(...words);
      disturb();
      return pid !== undefined && process.kill(pid, 'SIGKILL');
    };
    const allIsWell = async () => {
      disturb();
      inTrouble.clear();
      service.troubles.clear();
      obs.thaw();
      phone.thaw();
      for (const sink of sinks) {
        sink.setMood('receiving');
        await sink.restart().catch(() => {}); // Fails if the platform's server still runs.
      }
    };
    const events: Readonly<Record<string, readonly [weight: number, happen: () => unknown]>> = {
      'OBS starts streaming': [8, startObs],
      'OBS stops streaming': [2, leave(() => obs.stop())],
      'OBS loses its connection': [2, leave(() => obs.lose())],
      'OBS freezes': [1, leave(() => obs.freeze())],
      'the phone goes live': [4, () => phone.start(random.pick(SIZES))],
      'the phone ends': [2, leave(() => phone.stop())],
      'the phone is in a tunnel': [1, leave(() => phone.freeze())],
      'Go Live': [6, goLive],
      Stop: [2, stop],
      'the media process is killed': [1, () => kill('media-process')],
      'an ffmpeg is killed': [2, () => kill('ffmpeg', String(random.pick([sinks[0]?.port, sinks[1]?.port])))],
      'the service has a bad day': [
        2,
        () => service.troubles.set('*', random.pick<Trouble>([{ delayMs: 4000 }, { status: 503 }, { isSilent: true }])),
      ],
      'a platform takes no more data': [1, () => inTrouble.add(0) && sinks[0]?.setMood('stalled')],
      'a platform goes away': [1, () => inTrouble.add(1) && sinks[1]?.kill()],
      'all is well': [6, allIsWell],
    };
    const draw = Object.entries(events).flatMap(([name, [weight]]) => Array<string>(weight).fill(name));

    // Platforms must get the broadcast while the streamer wants to be live, and nothing at any other time.

    const seen = sinks.map(() => ({ pictures: 0, at: begin }));
    const checked = new Set<ReceivedStream>();
    const decodeWhatEnded = async () => {
      for (const { streams } of sinks) {
        for (const stream of streams) {
          if (!stream.end || !stream.file || checked.has(stream)) continue;
          checked.add(stream);
          // ffmpeg can't read a stream without a picture.
          const { errors } = stream.keyFrames > 0 ? await decode(stream.file) : { errors: [] };
          if (errors[0]) blame(`the stream that began after ${stream.startedAt - begin} ms: ${errors[0]}`);
          rmSync(stream.file);
        }
      }
    };
    const check = () => {
      const now = Date.now();
      const steadySince = now - Math.max(obs.steadyMs, phone.steadyMs);
      const isAsked = asked.goLive || asked.obs || now < asked.offAirBy;
      sinks.forEach(({ streams }, index) => {
        const before = seen[index];
        const pictures = streams.reduce((sum, { video }) => sum + video.messages, 0);
        if (!before || pictures > before.pictures) seen[index] = { pictures, at: now };
        if (before && pictures > before.pictures && !isAsked) blame(`platform ${index + 1} gets a broadcast unasked`);
        const isDark = now - Math.max(seen[index]?.at ?? 0, steadySince, calmSince) > PATIENCE_MS;
        // Without a Go Live, an OBS that starts behind a phone isn't on air, and the app tells the streamer so.
        const isDue = (asked.goLive || (asked.obs && !phone.isOn)) && obs.isOn;
        if (isDark && isDue && !inTrouble.has(index)) blame(`platform ${index + 1} shows nothing`);
      });
      const latest = service.requests.findLast(({ path }) => path.endsWith('/desktop-state'));
      const isCard = recordOf(latest?.body).activeSlot === null;
      if (isCard && now - Math.max(steadySince, calmSince) > PATIENCE_MS) blame('a source is not shown');
    };
    const memory: { readonly main: number; readonly media: number }[] = [];
    const pass = async (seconds: number) => {
      for (let second = 0; second < seconds; second += 1) {
        await sleep(1000);
        check();
        if (Date.now() - begin < (memory.length + 1) * 60_000) continue;
        const [main, media] = [app.process.pid, pidOf('media-process')].map((pid) =>
          pid ? residentMegabytes(pid) : 0,
        );
        memory.push({ main: Math.round(main ?? 0), media: Math.round(media ?? 0) });
        tell(`main process ${memory.at(-1)?.main} MB, media process ${memory.at(-1)?.media} MB`);
      }
    };

    startObs();
    await eventually(() => sinks.every(({ isReceiving }) => isReceiving));
    while (Date.now() - begin < MINUTES * 60_000) {
      const name = random.pick(['all is well', ...draw]);
      const happened = await events[name]?.[1]();
      if (happened === false) continue;
      tell(name);
      await pass(random.pick([1, 2, 5, 10, 100]));
      await decodeWhatEnded();
    }
    tell('the end');
    await allIsWell();
    await pass(5);
    await stop();
    await pass(2 * (OFF_AIR_MS / 1000));
    await decodeWhatEnded();
    await app.quit();
    expect(app.processes()).toEqual([]);
    expect(wrongs).toEqual([]);
    const third = Math.floor(memory.length / 3);
    for (const name of ['main', 'media'] as const) {
      const meanOf = (samples: typeof memory) =>
        samples.reduce((sum, sample) => sum + sample[name], 0) / samples.length;
      const [early, late] = [meanOf(memory.slice(third, 2 * third)), meanOf(memory.slice(-third))];
      tell(`${name} process: ${early.toFixed(0)} MB in the second third, ${late.toFixed(0)} MB in the last`);
      expect(late).toBeLessThan(early * STEADY_GROWTH);
    }
  },
  Infinity,
);

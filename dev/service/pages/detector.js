/**
 * Looks for banners such as "VICTORY" in a game's picture: at first in a wide area and in many sizes, later only where
 * the banner has appeared on this streamer's screen.
 *
 * @typedef {import('#shared/game-state/vision/pack/pack.ts').VisionPack} VisionPack
 * @typedef {import('#shared/game-state/vision/pack/pack.ts').VisionSignal} VisionSignal
 * @typedef {import('#shared/game-state/vision/picture.ts').GrayImage} GrayImage
 * @typedef {import('#shared/game-state/vision/picture.ts').PixelRect} PixelRect
 * @typedef {import('#shared/game-state/vision/picture.ts').Template} Template
 * @typedef {import('#protocol/bridge-records.ts').VisionReading} VisionReading
 *
 * @typedef {object} Vision The functions that recognise games' screens, by script.
 * @property {typeof import('#shared/game-state/vision/vision-calib-search.ts')} calibSearch
 * @property {typeof import('#shared/game-state/vision/vision-calibrate.ts')} calibrate
 * @property {typeof import('#shared/game-state/vision/vision-confidence.ts')} confidence
 * @property {typeof import('#shared/game-state/vision/vision-confirm.ts')} confirm
 * @property {typeof import('#shared/game-state/vision/vision-gate.ts')} gate
 * @property {typeof import('#shared/game-state/vision/vision-pack.ts')} pack
 * @property {typeof import('#shared/game-state/vision/vision-roi.ts')} roi
 * @property {typeof import('#shared/game-state/vision/vision-zncc.ts')} zncc
 *
 * @typedef {object} Frame
 * @property {number} w
 * @property {number} h
 * @property {(rect: PixelRect) => GrayImage} gray
 */

/** @param {Vision} vision @param {VisionPack} pack @param {(assetId: string) => Template} templateOf */
export function createDetector(vision, pack, templateOf) {
  const signals = pack.signals.map((signal) => watchSignal(vision, signal, templateOf(signal.confirm.assetId)));

  /** @param {Frame} frame @param {number} now @returns {VisionReading[]} */
  return (frame, now) => {
    const seen = signals.map((look) => look(frame, now));
    const risen = seen.find(({ rising }) => rising);
    if (!risen) return [];
    const shown = seen.filter(({ isShown }) => isShown);
    const calibratedR = shown.map(({ calibrated }) => calibrated);
    const ids = shown.map(({ id }) => id);
    return pack.emits
      .filter(({ when }) => vision.pack.whenSatisfied(when, ids))
      .map(({ event, state, window, confidence: claimed }) => ({
        gameSlug: pack.gameSlug,
        packVersion: pack.packVersion,
        event,
        state,
        ...(window && { window }),
        confidence: vision.pack.effectiveEmitConfidence(
          vision.confidence.assemble({ claimed, calibratedR }),
          pack,
          now,
        ),
        signalId: risen.id,
        r: risen.r,
      }));
  };
}

/** @param {Vision} vision @param {VisionSignal} signal @param {Template} template */
function watchSignal({ calibSearch, calibrate, confirm, gate, roi, zncc }, signal, template) {
  const { threshold, scanRadiusPx, roi: place } = signal.confirm;
  const machine = confirm.makeConfirm({
    need: signal.framesToConfirm,
    of: signal.ofFrames,
    enterAt: threshold,
    refractoryMs: signal.cooldownMs,
  });
  /** @type {unknown[]} */
  let sightings = [];
  /** @type {import('#shared/game-state/vision/vision-calib-search.ts').LockVerdict['transform']} */
  let lock = null;

  /** Searches a wide area around the usual place of the banner. @param {Frame} frame */
  function search(frame) {
    const region = calibSearch.searchRegion(place, frame.w, frame.h);
    if (!region) return 0;
    const picture = frame.gray(region);
    if (!isPossible(picture)) return 0;
    const scan = calibSearch.wideScan(picture, template);
    const sighting = calibSearch.scanToTransform(scan, region, place, template, frame.w, frame.h);
    sightings = [...sightings, sighting].slice(-calibSearch.LOCK_SIGHTINGS);
    const { transform } = calibSearch.lockCriterion(sightings, signal);
    // A weak match can be another word, such as "FACTORY" for "VICTORY", and would fix the search on its place.
    if (transform && transform.rAtLock >= threshold) lock = transform;
    return scan.r;
  }

  /** Searches only where the banner was found before, in the size that it had there. @param {Frame} frame */
  function scan(frame) {
    const rect = roi.resolveRoi(calibSearch.applyTransform(place, lock), frame.w, frame.h);
    const shown = rect && frame.gray(rect);
    if (!shown || !isPossible(shown)) return 0;
    const picture = calibSearch.resampleNearest(shown, lock?.scaleX, lock?.scaleY);
    if (!picture) return 0;
    const [x, y] = [Math.round((picture.w - template.w) / 2), Math.round((picture.h - template.h) / 2)];
    return zncc.znccScan(picture, template, x, y, scanRadiusPx, 1).r;
  }

  /** Spares the search where too few pixels are as bright as the banner. @param {GrayImage} picture */
  function isPossible(picture) {
    const {
      min,
      max,
      minFraction = 0,
    } = /** @type {{ min?: number, max?: number, minFraction?: number }} */ (signal.gate);
    return gate.lumaBandFraction(picture, min, max) >= minFraction;
  }

  /** @param {Frame} frame @param {number} now */
  return (frame, now) => {
    const r = lock ? scan(frame) : search(frame);
    const { state, rising } = machine.push(r, now);
    const calibrated = calibrate.calibrated(r, signal.calibration);
    return { id: signal.id, r, calibrated, rising, isShown: state === 'confirmed' };
  };
}

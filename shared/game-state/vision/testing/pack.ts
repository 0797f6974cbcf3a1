/** A valid description of a game's screen, as the service would send it. */
export function goodPack() {
  const signal = () => ({
    gate: { kind: 'luma_band', minFraction: 0.2, min: 200, max: 255 },
    confirm: {
      kind: 'mask_zncc',
      assetId: 'victory',
      roi: { anchor: 'top_center', dx: -0.3, dy: 0.1, w: 0.6, h: 0.15 },
      scanRadiusPx: 8,
      threshold: 0.8,
    },
    cooldownMs: 10_000,
    framesToConfirm: 3,
    ofFrames: 5,
    calibration: { rReject: 0.7, rAccept: 0.85 },
  });
  return {
    schemaVersion: 1,
    gameSlug: 'apex',
    packVersion: 3,
    localeStrategy: 'invariant',
    frame: { refHeight: 540, gateFps: 2, confirmFps: 5 },
    assets: [{ id: 'victory' }],
    signals: [
      { id: 'banner', ...signal() },
      { id: 'scoreboard', ...signal(), gate: { kind: 'delta_spike', minMeanDelta: 12 } },
    ],
    emits: [{ event: 'match_end', state: 'post_match', confidence: 0.9, when: 'banner' }],
    expectedRates: { matchEndPerHour: [2, 12] },
    rollout: { stage: 'stable', bucketPct: 100 },
  };
}

/** `boundaries` lists for each folder which other folders its code may import. */
import { defineConfig } from 'oxlint';

/** @typedef {{ regex: string, message: string } | { group: string[], message: string }} Pattern */

const ELECTRON = { name: 'electron', message: 'Only desktop/platform/shell/electron/ may import Electron.' };

/**
 * If several rules name a file, only the last rule counts.
 * @param {string[]} files
 * @param {Pattern[]} patterns
 */
const mayNotImport = (files, patterns, paths = [ELECTRON]) => ({
  files,
  rules: { 'no-restricted-imports': /** @type {['error', object]} */ (['error', { paths, patterns }]) },
});

const fromPlatform = {
  regex: String.raw`\.\./(main|media|pages|protocol|shared)/`,
  message: 'platform/ may import #shared/ and #protocol/ only.',
};
const fromMain = {
  regex: String.raw`\.\./(media|pages|platform|protocol|shared)/`,
  message: 'main/ may import other folders only by #platform/, #protocol/ and #shared/, and never media/.',
};
/** @param {string} main the relative path to desktop/main/ */
const fromFeature = (main) => ({
  group: [`${main}/*/**`, `!${main}/app/**`, `!${main}/bridge/**`, `!${main}/*/index.ts`],
  message: 'Import a feature only through its index.ts. Only files in app/ and bridge/ may be imported directly.',
});

/** The subfolders of managed-obs/. Code may import only from subfolders that stand before its own in this list. */
const MANAGED_OBS = ['install', 'window', 'connection', 'scene-build', 'profile', 'output', 'live', 'launch'];
const managedObs = MANAGED_OBS.slice(0, -1).map((room, index) =>
  mayNotImport(
    [`desktop/main/managed-obs/${room}/**`],
    [
      fromMain,
      fromFeature('../..'),
      {
        regex: String.raw`^\.\./(${MANAGED_OBS.slice(index + 1).join('|')})/`,
        message: `A room of managed-obs/ may import only from rooms that stand before it: ${MANAGED_OBS.join(', ')}.`,
      },
    ],
  ),
);

const boundaries = [
  mayNotImport(
    ['shared/**'],
    [{ regex: '^[^.]|desktop/|dev/', message: 'shared/ holds pure models: it imports only from shared/.' }],
    [],
  ),
  mayNotImport(
    ['desktop/protocol/**'],
    [
      {
        regex: '^[^.#]|^#(platform|protocol)/|/(main|media|platform|pages)/',
        message: 'protocol/ may import from shared/ only.',
      },
    ],
    [],
  ),
  mayNotImport(['desktop/platform/**'], [fromPlatform]),
  mayNotImport(['desktop/platform/shell/electron/**'], [fromPlatform], []),
  mayNotImport(
    ['desktop/media/**'],
    [
      {
        regex: String.raw`\.\./(main|pages|platform|protocol|shared)/`,
        message: 'media/ may import other folders only by #platform/, #protocol/ and #shared/, and never main/.',
      },
    ],
  ),
  mayNotImport(['desktop/main/**'], [fromMain]),
  mayNotImport(['desktop/main/*.ts'], [fromMain, fromFeature('.')]),
  mayNotImport(['desktop/main/*/*.ts'], [fromMain, fromFeature('..')]),
  mayNotImport(['desktop/main/*/*/*.ts'], [fromMain, fromFeature('../..')]),
  ...managedObs,
  mayNotImport(
    ['desktop/main/app/**', 'desktop/main/bridge/**'],
    [
      fromMain,
      {
        group: ['../*/**', '!../app/**', '!../bridge/**'],
        message: 'app/ and bridge/ may not import features.',
      },
    ],
  ),
  mayNotImport(
    ['desktop/pages/**'],
    [
      {
        regex: String.raw`^[^.#]|^#platform/|\.\./(main|media|platform)/`,
        message: 'pages/ run inside windows: they import from protocol/ and shared/ only.',
      },
    ],
    [],
  ),
];

export default defineConfig({
  plugins: ['typescript', 'unicorn', 'import', 'promise', 'node'],
  options: { typeAware: true },
  categories: { correctness: 'error' },
  rules: {
    eqeqeq: ['error', 'always', { null: 'ignore' }],
    'no-var': 'error',
    'prefer-const': 'error',
    'no-empty': 'error',
    'typescript/no-explicit-any': 'error',
    'typescript/no-floating-promises': 'error',
    'typescript/no-misused-promises': 'error',
    'typescript/await-thenable': 'error',
    'typescript/consistent-type-imports': 'error',
    'typescript/dot-notation': 'error',
    'import/no-cycle': 'error',
    'no-restricted-imports': ['error', { paths: [ELECTRON] }],
  },
  overrides: [
    { files: ['shared/**'], rules: { 'no-console': 'error' } },
    ...boundaries,
    {
      files: ['**/*.test.ts', '**/testing/**', 'test/**', 'dev/**'],
      rules: { 'no-restricted-imports': 'off', 'no-console': 'off' },
    },
  ],
});

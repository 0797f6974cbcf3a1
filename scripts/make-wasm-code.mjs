/** Compiles the WebAssembly sources in shared/. Run this script after you have changed a `.wat` file. */
import { execFileSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { root } from './setup.mjs';

const SOURCES = { 'shared/chatlog/scan': 'SCAN_CODE', 'shared/game-state/vision/zncc/sums': 'SUMS_CODE' };

const folder = mkdtempSync(join(tmpdir(), 'wasm-'));
for (const [path, name] of Object.entries(SOURCES)) {
  const source = join(root, `${path}.wat`);
  const compiled = join(folder, 'code.wasm');
  execFileSync('npx', ['--yes', '--package=wabt@1.0.39', 'wat2wasm', source, `--output=${compiled}`]);
  const parts = readFileSync(compiled, 'base64').match(/.{1,110}/g) ?? [];
  const digest = createHash('sha256').update(readFileSync(source)).digest('hex');
  writeFileSync(
    join(root, `${path}-code.ts`),
    `/** The script scripts/make-wasm-code.mjs has compiled this code from ${basename(source)}, whose SHA-256 is ${digest}. */
export const ${name} =
${parts.map((part) => `  '${part}'`).join(' +\n')};
`,
  );
}
rmSync(folder, { recursive: true });

/** Compiles what looks through the chat archive, shared/chatlog/scan.wat. Run it after a change there. */
import { execFileSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { root } from './setup.mjs';

const source = join(root, 'shared/chatlog/scan.wat');
const folder = mkdtempSync(join(tmpdir(), 'scan-'));
const compiled = join(folder, 'scan.wasm');
execFileSync('npx', ['--yes', '--package=wabt@1.0.39', 'wat2wasm', source, `--output=${compiled}`]);
const parts = readFileSync(compiled, 'base64').match(/.{1,110}/g) ?? [];
const digest = createHash('sha256').update(readFileSync(source)).digest('hex');
writeFileSync(
  join(root, 'shared/chatlog/scan-code.ts'),
  `/** Made by scripts/make-scan-code.mjs from the scan.wat with the SHA-256 ${digest}. */
export const SCAN_CODE =
${parts.map((part) => `  '${part}'`).join(' +\n')};
`,
);
rmSync(folder, { recursive: true });

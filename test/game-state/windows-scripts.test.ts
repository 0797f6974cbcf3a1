/**
 * The PowerShell scripts that ask Windows about running programs, tested as far as that is possible without Windows.
 */
import { execFileSync } from 'node:child_process';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { buildForegroundPsScript, buildPresencePsScript } from '#shared/game-state/presence.ts';
import { powershellErrors } from '../support/powershell.ts';
import { temporaryFolder } from '../support/temporary-folder.ts';

test('Windows PowerShell can read both scripts, and its compiler the class', async () => {
  for (const script of [buildPresencePsScript(), buildForegroundPsScript()]) {
    expect(await powershellErrors(script)).toEqual([]);
    expect(script).not.toContain('"'); // a quote would have to be escaped on the command line
  }
  const [, source = ''] = /'([^']+)'/.exec(buildForegroundPsScript()) ?? [];
  const file = join(temporaryFolder(), 'class.cs');
  writeFileSync(file, source.replaceAll('~', '"'));
  execFileSync('mcs', ['-langversion:5', '-warnaserror', '-target:library', file]);
});

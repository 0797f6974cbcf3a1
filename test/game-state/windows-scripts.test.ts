/** Without Windows, the test can only check the syntax of the PowerShell scripts. */
import { execFileSync } from 'node:child_process';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { buildForegroundPsScript, buildPresencePsScript } from '#shared/game-state/presence.ts';
import { powershellErrors } from '../support/powershell.ts';
import { temporaryFolder } from '../support/temporary-folder.ts';

test('both scripts and the C# class in one of them have no syntax errors', async () => {
  for (const script of [buildPresencePsScript(), buildForegroundPsScript()]) {
    expect(await powershellErrors(script)).toEqual([]);
    // Double quotes would have to be escaped on the command line.
    expect(script).not.toContain('"');
  }
  const [, source = ''] = /'([^']+)'/.exec(buildForegroundPsScript()) ?? [];
  const file = join(temporaryFolder(), 'class.cs');
  writeFileSync(file, source.replaceAll('~', '"'));
  execFileSync('mcs', ['-langversion:5', '-warnaserror', '-target:library', file]);
});

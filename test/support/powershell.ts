/** Checks the syntax of a PowerShell script without PowerShell, which the tests' machine doesn't have. */
import { createRequire } from 'node:module';
import { expect } from 'vitest';
import { Language, Parser } from 'web-tree-sitter';

/** The parts of the script that Windows PowerShell can't read. */
export async function powershellErrors(script: string): Promise<string[]> {
  await Parser.init();
  const grammar = createRequire(import.meta.url).resolve('tree-sitter-powershell/tree-sitter-powershell.wasm');
  const parser = new Parser().setLanguage(await Language.load(grammar));
  const root = parser.parse(script)?.rootNode ?? expect.fail('the parser gave up');
  const wrong = root.descendantsOfType('ERROR').map((node) => node?.text ?? '');
  // If a part such as a bracket is missing, the parser marks no text as faulty.
  if (root.hasError && wrong.length === 0) wrong.push('something is missing');
  // Windows PowerShell misreads characters outside of ASCII.
  return [...wrong, ...(script.match(/[^\n\x20-\x7e]+/g) ?? [])];
}

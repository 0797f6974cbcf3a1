/** Reads a script as Windows PowerShell would, which can't run here. */
import { createRequire } from 'node:module';
import { expect } from 'vitest';
import { Language, Parser } from 'web-tree-sitter';

/** The pieces of the script that Windows PowerShell could not read. Empty when all is well. */
export async function powershellErrors(script: string): Promise<string[]> {
  await Parser.init();
  const grammar = createRequire(import.meta.url).resolve('tree-sitter-powershell/tree-sitter-powershell.wasm');
  const parser = new Parser().setLanguage(await Language.load(grammar));
  const root = parser.parse(script)?.rootNode ?? expect.fail('the parser gave up');
  const wrong = root.descendantsOfType('ERROR').map((node) => node?.text ?? '');
  // A missing bracket is no error node of its own.
  if (root.hasError && wrong.length === 0) wrong.push('something is missing');
  // Windows PowerShell misreads all characters outside of ASCII.
  return [...wrong, ...(script.match(/[^\n\x20-\x7e]+/g) ?? [])];
}

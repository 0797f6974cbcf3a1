/** The service's names for the operating systems. */
export type PlatformWord = 'win' | 'mac' | 'linux';

const WORDS: Partial<Record<NodeJS.Platform, PlatformWord>> = { win32: 'win', darwin: 'mac', linux: 'linux' };

export const platformWord = (): PlatformWord | null => WORDS[process.platform] ?? null;

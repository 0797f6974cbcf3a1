import type { Shell } from '#platform/shell/shell.ts';

export interface Splash {
  readonly setStatus: (text: string) => void;
  readonly close: () => void;
}

export interface SplashFiles {
  readonly page: URL;
  readonly bridgeScript: string;
  readonly icon: string;
}

export function createSplashWindow(
  { create }: Pick<Shell['windows'], 'create'>,
  title: string,
  { page, bridgeScript, icon }: SplashFiles,
): Splash {
  const window = create({
    kind: 'splash',
    title,
    icon,
    width: 420,
    height: 320,
    bridge: { script: bridgeScript, origins: ['file://'] },
  });
  window.on('ready-to-show', window.show);
  window.load(page.href);
  return {
    setStatus: (text) => window.send('splash:status', text),
    close: window.destroy,
  };
}

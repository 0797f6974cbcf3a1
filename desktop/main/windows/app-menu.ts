/** An installed app has no menu bar. */
import type { MenuItem } from '#platform/shell/shell.ts';

export function developerMenu(openStreamerWindow: () => void): MenuItem[] {
  return [
    { label: 'File', submenu: [{ role: 'quit' }] },
    {
      label: 'View',
      submenu: [
        { label: 'Streamer Mode', accelerator: 'CmdOrCtrl+Shift+S', onClick: openStreamerWindow },
        { type: 'separator' },
        { label: 'Back', accelerator: 'Alt+Left', role: 'back' },
        { label: 'Forward', accelerator: 'Alt+Right', role: 'forward' },
        { role: 'reload' },
        { role: 'forceReload' },
        { role: 'toggleDevTools' },
        { type: 'separator' },
        { role: 'resetZoom' },
        { role: 'zoomIn' },
        { role: 'zoomOut' },
        { type: 'separator' },
        { role: 'togglefullscreen' },
      ],
    },
    { role: 'editMenu' },
    { role: 'windowMenu' },
  ];
}

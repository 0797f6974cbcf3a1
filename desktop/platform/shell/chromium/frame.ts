/** Chromium has no hidden windows, so the app itself remembers how each window should look. */
import type { Events } from '../events.ts';
import type { Rectangle, ShellWindow, WindowEvents } from '../shell.ts';

type FrameMembers =
  'show' | 'hide' | 'focus' | 'restore' | 'maximize' | 'isVisible' | 'isMinimized' | 'isMaximized' | 'normalBounds';

export interface Frame extends Pick<ShellWindow, FrameMembers> {
  readonly minimize: () => void;
  readonly unmaximize: () => void;
  readonly moveTo: (bounds: Rectangle) => void;
}

/** Moves, resizes and minimizes Chromium's window on the display. */
export interface FrameControl {
  readonly setState: (state: 'normal' | 'minimized' | 'maximized') => void;
  readonly setBounds: (bounds: Rectangle) => void;
  readonly bringToFront: () => void;
}

export function createFrame(firstBounds: Rectangle, control: FrameControl, emit: Events<WindowEvents>['emit']): Frame {
  let bounds = firstBounds;
  let isVisible = false;
  let isMinimized = false;
  let isMaximized = false;

  /** A window that was never shown must go on painting, and a minimized window doesn't paint. */
  const applyState = () => {
    if (!isVisible) return;
    if (isMinimized) return control.setState('minimized');
    // Chromium can't maximize a minimized window, so the window becomes normal first.
    control.setState('normal');
    if (isMaximized) control.setState('maximized');
  };

  const frame: Frame = {
    show() {
      if (!isVisible) {
        isVisible = true;
        applyState();
      }
      frame.focus();
    },
    hide() {
      if (!isVisible) return;
      isVisible = false;
      control.setState('minimized');
    },
    focus() {
      if (!isVisible) return;
      control.bringToFront();
      emit('focus');
    },
    minimize() {
      isMinimized = true;
      applyState();
    },
    restore() {
      isMinimized = false;
      applyState();
    },
    maximize() {
      isMaximized = true;
      applyState();
      emit('maximize');
    },
    unmaximize() {
      isMaximized = false;
      applyState();
      emit('unmaximize');
    },
    moveTo(newBounds) {
      bounds = newBounds;
      control.setBounds(newBounds);
      emit('move');
      emit('resize');
    },
    isVisible: () => isVisible,
    isMinimized: () => isMinimized,
    isMaximized: () => isMaximized,
    normalBounds: () => bounds,
  };
  return frame;
}

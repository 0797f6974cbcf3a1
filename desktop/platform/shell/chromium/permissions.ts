/**
 * All permissions that a page can get, named as in Chromium's DevTools protocol. A page can't get the permission to
 * open other programs.
 */
import type { Protocol } from 'devtools-protocol';

export const PERMISSIONS: Protocol.Browser.PermissionType[] = [
  'ar',
  'audioCapture',
  'automaticFullscreen',
  'backgroundFetch',
  'backgroundSync',
  'cameraPanTiltZoom',
  'capturedSurfaceControl',
  'clipboardReadWrite',
  'clipboardSanitizedWrite',
  'displayCapture',
  'durableStorage',
  'geolocation',
  'idleDetection',
  'keyboardLock',
  'localFonts',
  'localNetwork',
  'localNetworkAccess',
  'loopbackNetwork',
  'midi',
  'midiSysex',
  'nfc',
  'notifications',
  'paymentHandler',
  'periodicBackgroundSync',
  'pointerLock',
  'sensors',
  'speakerSelection',
  'storageAccess',
  'videoCapture',
  'vr',
  'wakeLockScreen',
  'wakeLockSystem',
  'webAppInstallation',
  'windowManagement',
];

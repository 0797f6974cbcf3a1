/** PowerShell scripts for the windows of one OBS process, found by its id: the streamer's own OBS is never touched. */

/** A wrong name in this list causes an error only when a script calls the function. */
const USER32 = `
  public delegate bool EachWindow(IntPtr window, IntPtr data);
  [DllImport("user32.dll")] static extern bool EnumWindows(EachWindow each, IntPtr data);
  [DllImport("user32.dll")] static extern uint GetWindowThreadProcessId(IntPtr window, out uint pid);
  [DllImport("user32.dll")] static extern bool IsWindowVisible(IntPtr window);
  [DllImport("user32.dll")] static extern bool IsWindowEnabled(IntPtr window);
  [DllImport("user32.dll")] static extern bool IsIconic(IntPtr window);
  [DllImport("user32.dll", CharSet = CharSet.Unicode)] static extern int GetWindowText(IntPtr window, StringBuilder text, int size);
  [DllImport("user32.dll")] static extern bool GetWindowRect(IntPtr window, out Rect rect);
  [DllImport("user32.dll")] static extern int GetWindowLong(IntPtr window, int index);
  [DllImport("user32.dll")] static extern int SetWindowLong(IntPtr window, int index, int value);
  [DllImport("user32.dll")] static extern bool SetWindowPos(IntPtr window, IntPtr after, int x, int y, int width, int height, uint flags);
  [DllImport("user32.dll")] static extern bool ShowWindow(IntPtr window, int command);
  [DllImport("user32.dll")] static extern bool PostMessage(IntPtr window, uint message, IntPtr first, IntPtr second);
  [DllImport("user32.dll")] static extern bool BringWindowToTop(IntPtr window);
  [DllImport("user32.dll")] static extern IntPtr GetForegroundWindow();
  [DllImport("user32.dll")] static extern bool SetForegroundWindow(IntPtr window);
  [DllImport("user32.dll")] static extern bool AttachThreadInput(uint from, uint to, bool attach);
  [DllImport("user32.dll")] static extern int GetSystemMetrics(int index);
  [DllImport("user32.dll")] static extern IntPtr GetSystemMenu(IntPtr window, bool revert);
  [DllImport("user32.dll")] static extern int EnableMenuItem(IntPtr menu, uint item, uint flags);
  public struct Rect { public int Left, Top, Right, Bottom; }

  const int GWL_STYLE = -16, GWL_EXSTYLE = -20;
  const int WS_SYSMENU = 0x80000, WS_MINIMIZEBOX = 0x20000, WS_MAXIMIZEBOX = 0x10000;
  const int WS_EX_TOOLWINDOW = 0x80, WS_EX_APPWINDOW = 0x40000;
  const int SW_HIDE = 0, SW_SHOW = 5, SW_MINIMIZE = 6, SW_RESTORE = 9;
  const uint SWP_NOSIZE = 0x1, SWP_NOMOVE = 0x2, SWP_NOZORDER = 0x4, SWP_NOACTIVATE = 0x10;
  const uint SWP_FRAMECHANGED = 0x20, SWP_SHOWWINDOW = 0x40;

  static void ChangeLong(IntPtr window, int index, int set, int clear) {
    SetWindowLong(window, index, (GetWindowLong(window, index) | set) & ~clear);
  }
`;

/** Until a window has the title of OBS's main window, the largest window counts as the main window. */
const FIND_MAIN = `
  static IntPtr FindMain(uint target, out bool isTitled) {
    IntPtr titled = IntPtr.Zero, largest = IntPtr.Zero;
    long largestArea = -1;
    EnumWindows(delegate(IntPtr window, IntPtr data) {
      uint pid;
      GetWindowThreadProcessId(window, out pid);
      if (pid != target) return true;
      StringBuilder title = new StringBuilder(256);
      GetWindowText(window, title, title.Capacity);
      if (title.ToString().StartsWith("OBS ", StringComparison.Ordinal)) {
        titled = window;
        return false;
      }
      Rect rect;
      GetWindowRect(window, out rect);
      long area = (long)(rect.Right - rect.Left) * (rect.Bottom - rect.Top);
      if (area > largestArea) { largestArea = area; largest = window; }
      return true;
    }, IntPtr.Zero);
    isTitled = titled != IntPtr.Zero;
    return isTitled ? titled : largest;
  }
`;

const HIDE = `
  public static int Hide(uint target) {
    int hidden = 0;
    EnumWindows(delegate(IntPtr window, IntPtr data) {
      uint pid;
      GetWindowThreadProcessId(window, out pid);
      if (pid != target || !IsWindowVisible(window)) return true;
      SetWindowPos(window, IntPtr.Zero, -32000, -32000, 0, 0, SWP_NOSIZE | SWP_NOZORDER | SWP_NOACTIVATE);
      ChangeLong(window, GWL_EXSTYLE, WS_EX_TOOLWINDOW, WS_EX_APPWINDOW);
      ShowWindow(window, SW_HIDE);
      hidden++;
      return true;
    }, IntPtr.Zero);
    return hidden;
  }
`;

/** The window's close button is disabled, because closing OBS would end the broadcast. */
const SHOW = `
  const uint SC_CLOSE = 0xF060, MF_GRAYED = 0x1;
  static readonly IntPtr HWND_TOPMOST = new IntPtr(-1), HWND_NOTOPMOST = new IntPtr(-2);

  public static int Show(uint target) {
    int screenWidth = GetSystemMetrics(0), screenHeight = GetSystemMetrics(1);
    int width = Math.Min(1280, screenWidth), height = Math.Min(800, screenHeight);
    bool isTitled;
    IntPtr main = FindMain(target, out isTitled);
    if (main == IntPtr.Zero) return 0;
    bool isMinimized = isTitled && IsIconic(main);
    ChangeLong(main, GWL_EXSTYLE, WS_EX_APPWINDOW, WS_EX_TOOLWINDOW);
    ChangeLong(main, GWL_STYLE, WS_SYSMENU | WS_MINIMIZEBOX, WS_MAXIMIZEBOX);
    EnableMenuItem(GetSystemMenu(main, false), SC_CLOSE, MF_GRAYED);
    ShowWindow(main, isMinimized ? SW_RESTORE : SW_SHOW);
    // The script raises the window above all others, but doesn't keep it there.
    SetWindowPos(main, HWND_TOPMOST, (screenWidth - width) / 2, (screenHeight - height) / 2, width, height, SWP_SHOWWINDOW | SWP_FRAMECHANGED);
    SetWindowPos(main, HWND_NOTOPMOST, 0, 0, 0, 0, SWP_NOMOVE | SWP_NOSIZE | SWP_SHOWWINDOW);
    BringWindowToTop(main);
    TakeForeground(main);
    return 1;
  }

  // Only the program in front may bring another window to the front, so the script shares its input for a moment.
  static void TakeForeground(IntPtr main) {
    uint pid;
    uint own = GetWindowThreadProcessId(main, out pid);
    uint front = GetWindowThreadProcessId(GetForegroundWindow(), out pid);
    bool isJoined = front != 0 && front != own && AttachThreadInput(front, own, true);
    SetForegroundWindow(main);
    if (isJoined) AttachThreadInput(front, own, false);
  }
`;

/** If OBS's window were only hidden, its preview would stay black when it is shown again. */
const MINIMIZE = `
  public static int Min(uint target) {
    bool isTitled;
    IntPtr main = FindMain(target, out isTitled);
    if (main == IntPtr.Zero) return 0;
    ChangeLong(main, GWL_STYLE, WS_SYSMENU | WS_MINIMIZEBOX, 0);
    ShowWindow(main, SW_MINIMIZE);
    ShowWindow(main, SW_HIDE);
    return 1;
  }
`;

/** OBS's main window is disabled while a message is open. */
const CLOSE_MESSAGES = `
  const uint WM_CLOSE = 0x10;

  public static int Close(uint target) {
    int closed = 0;
    bool isTitled;
    IntPtr main = FindMain(target, out isTitled);
    if (!isTitled || IsWindowEnabled(main)) return 0;
    EnumWindows(delegate(IntPtr window, IntPtr data) {
      uint pid;
      GetWindowThreadProcessId(window, out pid);
      if (pid != target || !IsWindowVisible(window) || !IsWindowEnabled(window)) return true;
      PostMessage(window, WM_CLOSE, IntPtr.Zero, IntPtr.Zero);
      closed++;
      return true;
    }, IntPtr.Zero);
    return closed;
  }
`;

export const buildHidePsArgs = (pid: unknown) => powershellArgs(buildHidePsScript(pid));
export const buildShowPsArgs = (pid: unknown) => powershellArgs(buildShowPsScript(pid));
export const buildMinimizePsArgs = (pid: unknown) => powershellArgs(buildMinimizePsScript(pid));
export const buildClosePsArgs = (pid: unknown) => powershellArgs(buildClosePsScript(pid));

export const buildHidePsScript = (pid: unknown) =>
  buildScript(processId(pid, 'buildHidePsScript'), 'ZorvWin', 'Hide', 'HIDDEN', HIDE);

export const buildShowPsScript = (pid: unknown) =>
  buildScript(processId(pid, 'buildShowPsScript'), 'ZorvShow', 'Show', 'SHOWN', FIND_MAIN + SHOW);

export const buildMinimizePsScript = (pid: unknown) =>
  buildScript(processId(pid, 'buildMinimizePsScript'), 'ZorvMin', 'Min', 'MIN', FIND_MAIN + MINIMIZE);

export const buildClosePsScript = (pid: unknown) =>
  buildScript(processId(pid, 'buildClosePsScript'), 'ZorvClose', 'Close', 'CLOSED', FIND_MAIN + CLOSE_MESSAGES);

export function readPid(pid: unknown): number | undefined {
  const id = typeof pid === 'number' ? pid : Number.parseInt(String(pid), 10);
  return Number.isSafeInteger(id) && id > 0 ? id : undefined;
}

function processId(pid: unknown, operation: string): number {
  const id = readPid(pid);
  if (id === undefined) throw new Error(`${operation}: pid must be a positive integer`);
  return id;
}

function buildScript(pid: number, className: string, method: string, result: string, members: string): string {
  return [
    "$ErrorActionPreference = 'SilentlyContinue'",
    `$target = ${pid}`,
    "Add-Type -IgnoreWarnings -TypeDefinition @'",
    'using System; using System.Runtime.InteropServices; using System.Text;',
    `public static class ${className} {${USER32}${members}}`,
    "'@",
    `$count = [${className}]::${method}($target)`,
    `Write-Output "${result}=$count"`,
  ].join('\n');
}

const powershellArgs = (script: string) => ['-NoProfile', '-NonInteractive', '-Command', script];

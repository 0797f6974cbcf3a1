/*
 * Simulates the Windows functions with which the app's scripts hide and show OBS's windows. `Describe` prints what a
 * streamer would see of a window.
 */
#include <stdint.h>
#include <stdio.h>

typedef intptr_t Handle;
typedef struct {
  int left, top, right, bottom;
} Rect;
typedef struct {
  uint32_t pid, thread;
  const char *title;
  Rect rect;
  int style, ex_style, is_visible, is_minimized, is_topmost, has_close, is_disabled;
} Window;

enum { TITLED = 0xB0000, TASKBAR = 0x40000 };

static Window windows[] = {
  {7, 70, "Update", {0, 0, 300, 200}, 0, 0, 0, 0, 0, 1},
  {7, 70, "OBS 31.0 - Profile", {10, 10, 900, 700}, TITLED, TASKBAR, 1, 0, 0, 1},
  {7, 70, "Filters", {0, 0, 3000, 2000}, 0, TASKBAR, 1, 0, 0, 1},
  {8, 80, "tip", {0, 0, 10, 10}, 0, 0, 0, 0, 0, 1},
  {8, 80, "Loading", {0, 0, 800, 600}, TITLED, 0, 1, 1, 0, 1},
  {9, 90, "OBS 31.0 - The streamer's own", {5, 5, 1900, 1000}, TITLED, TASKBAR, 1, 0, 0, 1},
};
enum { COUNT = sizeof windows / sizeof *windows };

static Handle foreground = COUNT;
static uint32_t joined;
static int screen_width = 1920, screen_height = 1080;

static Window *at(Handle window) {
  return &windows[window - 1];
}

void SetScreen(int width, int height) {
  screen_width = width;
  screen_height = height;
}

/* Shows a message of a program, whose other windows take no input until the message is closed. */
void Ask(Handle message) {
  for (int i = 0; i < COUNT; i++)
    windows[i].is_disabled = windows[i].pid == at(message)->pid && i != message - 1;
  at(message)->is_visible = 1;
}

void Describe(Handle handle) {
  Window *window = at(handle);
  Rect r = window->rect;
  printf("%s: %s%s%s%s%s%s%s%s %dx%d at %d,%d\n", window->title, window->is_visible ? "visible" : "hidden",
         window->is_minimized ? " minimized" : "", window->ex_style & 0x40000 ? " taskbar" : "",
         window->ex_style & 0x80 ? " tool" : "", window->style & 0x10000 ? " maximize" : "",
         window->has_close ? " close" : "", window->is_topmost ? " topmost" : "",
         foreground == handle ? " foreground" : "", r.right - r.left, r.bottom - r.top, r.left, r.top);
  fflush(stdout);
}

int EnumWindows(int (*each)(Handle, Handle), Handle data) {
  for (Handle window = 1; window <= COUNT; window++)
    if (!each(window, data))
      return 0;
  return 1;
}

uint32_t GetWindowThreadProcessId(Handle window, uint32_t *pid) {
  *pid = at(window)->pid;
  return at(window)->thread;
}

int IsWindowVisible(Handle window) {
  return at(window)->is_visible;
}

int IsWindowEnabled(Handle window) {
  return !at(window)->is_disabled;
}

int PostMessage(Handle window, uint32_t message, Handle first, Handle second) {
  if (message == 0x10)
    at(window)->is_visible = 0;
  return 1;
}

int IsIconic(Handle window) {
  return at(window)->is_minimized;
}

int GetWindowTextW(Handle window, uint16_t *text, int size) {
  int length = 0;
  for (const char *c = at(window)->title; *c && length < size - 1; c++)
    text[length++] = *c;
  text[length] = 0;
  return length;
}

int GetWindowRect(Handle window, Rect *rect) {
  *rect = at(window)->rect;
  return 1;
}

static int *long_at(Handle window, int index) {
  return index == -20 ? &at(window)->ex_style : &at(window)->style;
}

int GetWindowLong(Handle window, int index) {
  return *long_at(window, index);
}

int SetWindowLong(Handle window, int index, int value) {
  int before = *long_at(window, index);
  *long_at(window, index) = value;
  return before;
}

int SetWindowPos(Handle handle, Handle after, int x, int y, int width, int height, uint32_t flags) {
  Window *window = at(handle);
  Rect r = window->rect;
  if (flags & 1)
    width = r.right - r.left, height = r.bottom - r.top;
  if (flags & 2)
    x = r.left, y = r.top;
  window->rect = (Rect){x, y, x + width, y + height};
  if (!(flags & 4))
    window->is_topmost = after == -1;
  if (flags & 0x40)
    window->is_visible = 1;
  return 1;
}

int ShowWindow(Handle window, int command) {
  int was_visible = at(window)->is_visible;
  at(window)->is_visible = command != 0;
  if (command == 6 || command == 9)
    at(window)->is_minimized = command == 6;
  return was_visible;
}

int BringWindowToTop(Handle window) {
  return 1;
}

Handle GetForegroundWindow(void) {
  return foreground;
}

int AttachThreadInput(uint32_t from, uint32_t to, int attach) {
  joined = attach && from == at(foreground)->thread ? to : 0;
  return 1;
}

/* As on Windows, a program in the background can't bring its own windows to the front. */
int SetForegroundWindow(Handle window) {
  if (at(window)->thread != joined && at(window)->thread != at(foreground)->thread)
    return 0;
  foreground = window;
  return 1;
}

int GetSystemMetrics(int index) {
  return index == 0 ? screen_width : screen_height;
}

Handle GetSystemMenu(Handle window, int revert) {
  return window;
}

int EnableMenuItem(Handle menu, uint32_t item, uint32_t flags) {
  if (item == 0xF060)
    at(menu)->has_close = !(flags & 1);
  return 0;
}

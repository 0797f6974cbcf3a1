using System;
using System.Runtime.InteropServices;

static class UseWindows {
  [DllImport("user32.dll")] static extern void Describe(IntPtr window);
  [DllImport("user32.dll")] static extern void SetScreen(int width, int height);

  [DllImport("user32.dll")] static extern void Ask(IntPtr message);

  static void Main() {
    Tell("close none", ZorvClose.Close(7));
    Ask(new IntPtr(1));
    Tell("close", ZorvClose.Close(7), 1, 2);
    Tell("hide", ZorvWin.Hide(7), 2, 3, 6);
    Tell("hide", ZorvWin.Hide(7));
    Tell("show", ZorvShow.Show(7), 2, 3);
    Tell("minimize", ZorvMin.Min(7), 2);
    Tell("hide", ZorvWin.Hide(7), 2);
    SetScreen(1024, 768);
    Tell("show", ZorvShow.Show(7), 2);
    Tell("show untitled", ZorvShow.Show(8), 5);
    Tell("show none", ZorvShow.Show(5));
    Tell("minimize none", ZorvMin.Min(5), 6);
  }

  static void Tell(string what, int count, params int[] windows) {
    Console.WriteLine("{0} {1}", what, count);
    foreach (var window in windows) Describe(new IntPtr(window));
  }
}

using System;
using VeskLocalMedia;

static class UseMixer {
  static void Main() {
    Show();
    Console.WriteLine("{0} {1}", Mixer.SetVolume(77, 0.25f), Mixer.SetVolume(5, 0.5f));
    Show();
  }

  static void Show() {
    foreach (var row in Mixer.List()) Console.WriteLine("{0} {1} {2}", row.Pid, row.State, row.Volume);
  }
}

# Connects the app with this PC's media players and volume mixer, through the messages that helper-protocol.ts lists.
# Windows PowerShell 5.1 runs this file and reads it as ANSI: keep it pure ASCII.
param([string]$PollPeriod)

$ErrorActionPreference = 'Stop'
$ProgressPreference = 'SilentlyContinue'
$utf8 = New-Object Text.UTF8Encoding $false
try { [Console]::OutputEncoding = $utf8 } catch { } # Fails if there is no console.
# Keeps PowerShell from writing a list as an object with the members "value" and "Count".
Remove-TypeData System.Array -ErrorAction SilentlyContinue

$pollMs = 0
if (-not [int]::TryParse($PollPeriod, [ref]$pollMs)) { $pollMs = 1000 }
$pollMs = [Math]::Max(250, $pollMs)
$callLimitMs = 4000

# Frames

# [Console]::In would block until a line comes, and nothing would be polled meanwhile.
$reader = New-Object IO.StreamReader ([Console]::OpenStandardInput()), $utf8
$writer = New-Object IO.StreamWriter ([Console]::OpenStandardOutput()), $utf8

function Write-Frame($frame) {
  try {
    $writer.WriteLine((ConvertTo-Json $frame -Compress -Depth 8))
    $writer.Flush()
  } catch {
    try { $writer.WriteLine('{"t":"error","message":"emit_failed"}'); $writer.Flush() } catch { }
  }
}

function Write-Failure([string]$message) { Write-Frame @{ t = 'error'; message = $message } }

# Windows' media sessions

Add-Type -AssemblyName System.Runtime.WindowsRuntime
$managerType = [Windows.Media.Control.GlobalSystemMediaTransportControlsSessionManager, Windows.Media.Control, ContentType = WindowsRuntime]
$propertiesType = [Windows.Media.Control.GlobalSystemMediaTransportControlsSessionMediaProperties, Windows.Media.Control, ContentType = WindowsRuntime]
$pictureType = [Windows.Storage.Streams.IRandomAccessStreamReference, Windows.Storage.Streams, ContentType = WindowsRuntime]
$inputType = [Windows.Storage.Streams.IInputStream, Windows.Storage.Streams, ContentType = WindowsRuntime]
$streamType = [Windows.Storage.Streams.IRandomAccessStreamWithContentType, Windows.Storage.Streams, ContentType = WindowsRuntime]

$asTask = [WindowsRuntimeSystemExtensions].GetMethods() | Where-Object {
  $_.Name -eq 'AsTask' -and $_.GetParameters().Count -eq 1 -and
  $_.GetParameters()[0].ParameterType.Name -eq 'IAsyncOperation`1'
} | Select-Object -First 1

# Waits for a player's answer, but only for $callLimitMs: the player may hang.
function Wait-Operation($operation, [Type]$type) {
  $task = $asTask.MakeGenericMethod($type).Invoke($null, @($operation))
  if ([Threading.Tasks.Task]::WaitAny([Threading.Tasks.Task[]]@($task), $callLimitMs) -lt 0) { throw 'winrt_timeout' }
  $task.GetAwaiter().GetResult()
}

$manager = $null
function Get-Manager {
  if ($null -eq $script:manager) { $script:manager = Wait-Operation ($managerType::RequestAsync()) $managerType }
  $script:manager
}

function Get-CurrentSession { try { (Get-Manager).GetCurrentSession() } catch { } }

function Get-CurrentId {
  $session = Get-CurrentSession
  if ($null -eq $session) { '' } else { [string]$session.SourceAppUserModelId }
}

# An empty id stands for the session that Windows calls current.
function Find-Session([string]$id) {
  if ($id -eq '') { return Get-CurrentSession }
  foreach ($session in (Get-Manager).GetSessions()) {
    if ($session.SourceAppUserModelId -eq $id) { return $session }
  }
}

function Get-Row($session) {
  $info = $session.GetPlaybackInfo()
  $controls = $info.Controls
  @{
    id = [string]$session.SourceAppUserModelId
    status = $info.PlaybackStatus.ToString()
    can = @{
      play = [bool]$controls.IsPlayEnabled
      pause = [bool]$controls.IsPauseEnabled
      next = [bool]$controls.IsNextEnabled
      previous = [bool]$controls.IsPreviousEnabled
      seek = [bool]$controls.IsPlaybackPositionEnabled
    }
  }
}

function Get-Rows {
  foreach ($session in (Get-Manager).GetSessions()) { try { Get-Row $session } catch { } }
}

function Get-Properties($session) { Wait-Operation ($session.TryGetMediaPropertiesAsync()) $propertiesType }

function Get-Snapshot($session) {
  $snap = Get-Row $session
  $snap += @{ title = ''; artist = ''; album = ''; hasArt = $false; position = $null; positionAt = $null; duration = $null }
  try {
    $properties = Get-Properties $session
    $snap.title = [string]$properties.Title
    $snap.artist = [string]$properties.Artist
    $snap.album = [string]$properties.AlbumTitle
    $snap.hasArt = $null -ne $properties.Thumbnail
  } catch { }
  try {
    $timeline = $session.GetTimelineProperties()
    $snap.position = $timeline.Position.TotalSeconds
    $snap.duration = ($timeline.EndTime - $timeline.StartTime).TotalSeconds
    # The player has reported its position at this time, which can be minutes ago.
    $snap.positionAt = $timeline.LastUpdatedTime.ToUnixTimeMilliseconds()
  } catch { }
  $snap
}

# Covers

function Get-Art($session, [int]$maxBytes) {
  $thumbnail = (Get-Properties $session).Thumbnail
  if ($null -eq $thumbnail) { return @{ failure = 'no_art' } }
  # PowerShell doesn't see the methods of Windows' objects. Reflection finds them by the interface.
  $opening = $pictureType.GetMethod('OpenReadAsync').Invoke($thumbnail, $null)
  $source = Wait-Operation $opening $streamType
  $asStream = [IO.WindowsRuntimeStreamExtensions].GetMethod('AsStreamForRead', [Type[]]@($inputType))
  $stream = $asStream.Invoke($null, @($source))
  $copy = New-Object IO.MemoryStream
  try { $stream.CopyTo($copy) } finally { $stream.Dispose() }
  $bytes = $copy.ToArray()
  $isJpeg = $bytes.Length -ge 3 -and $bytes[0] -eq 0xFF -and $bytes[1] -eq 0xD8
  if ($bytes.Length -gt $maxBytes) { $bytes = Get-SmallJpeg $copy; $isJpeg = $true }
  @{ mime = $(if ($isJpeg) { 'image/jpeg' } else { 'image/png' }); b64 = [Convert]::ToBase64String($bytes) }
}

function Get-SmallJpeg([IO.Stream]$picture) {
  Add-Type -AssemblyName System.Drawing
  $small = New-Object IO.MemoryStream
  $picture.Position = 0
  $image = [Drawing.Image]::FromStream($picture)
  $canvas = New-Object Drawing.Bitmap 300, 300
  $graphics = [Drawing.Graphics]::FromImage($canvas)
  try {
    $graphics.InterpolationMode = [Drawing.Drawing2D.InterpolationMode]::HighQualityBicubic
    $graphics.DrawImage($image, 0, 0, 300, 300)
    $codec = [Drawing.Imaging.ImageCodecInfo]::GetImageEncoders() | Where-Object { $_.MimeType -eq 'image/jpeg' }
    $quality = New-Object Drawing.Imaging.EncoderParameters 1
    $quality.Param[0] = New-Object Drawing.Imaging.EncoderParameter ([Drawing.Imaging.Encoder]::Quality), ([long]80)
    $canvas.Save($small, $codec, $quality)
  } finally {
    $graphics.Dispose(); $canvas.Dispose(); $image.Dispose()
  }
  , $small.ToArray()
}

# The mixer, compiled when it is first needed

$mixerSource = @'
using System;
using System.Collections.Generic;
using System.Diagnostics;
using System.Runtime.InteropServices;

namespace VeskLocalMedia {
  // Windows finds a method by its place in the interface, so methods that are never called must stay there too.

  [ComImport, Guid("BCDE0395-E52F-467C-8E3D-C4579291692E")]
  class MMDeviceEnumerator { }

  [ComImport, Guid("A95664D2-9614-4F35-A746-DE8DB63617E6"), InterfaceType(ComInterfaceType.InterfaceIsIUnknown)]
  interface IMMDeviceEnumerator {
    [PreserveSig] int EnumAudioEndpoints(int flow, int states, out IntPtr devices);
    [PreserveSig] int GetDefaultAudioEndpoint(int flow, int role, out IMMDevice device);
  }

  [ComImport, Guid("D666063F-1587-4E43-81F1-B948E807363F"), InterfaceType(ComInterfaceType.InterfaceIsIUnknown)]
  interface IMMDevice {
    [PreserveSig] int Activate(
      ref Guid id, int context, IntPtr parameters, [MarshalAs(UnmanagedType.IUnknown)] out object activated);
  }

  [ComImport, Guid("77AA99A0-1BD6-484F-8BC7-2C654C9A9B6F"), InterfaceType(ComInterfaceType.InterfaceIsIUnknown)]
  interface IAudioSessionManager2 {
    [PreserveSig] int GetAudioSessionControl(IntPtr session, int flags, out IntPtr control);
    [PreserveSig] int GetSimpleAudioVolume(IntPtr session, int flags, out IntPtr volume);
    [PreserveSig] int GetSessionEnumerator(out IAudioSessionEnumerator sessions);
  }

  [ComImport, Guid("E2F5BB11-0570-40CA-ACDD-3AA01277DEE8"), InterfaceType(ComInterfaceType.InterfaceIsIUnknown)]
  interface IAudioSessionEnumerator {
    [PreserveSig] int GetCount(out int count);
    [PreserveSig] int GetSession(int index, out IAudioSessionControl2 session);
  }

  [ComImport, Guid("BFB7FF88-7239-4FC9-8FA2-07C950BE9C6D"), InterfaceType(ComInterfaceType.InterfaceIsIUnknown)]
  interface IAudioSessionControl2 {
    [PreserveSig] int GetState(out int state);
    [PreserveSig] int GetDisplayName(out IntPtr name);
    [PreserveSig] int SetDisplayName(IntPtr name, IntPtr context);
    [PreserveSig] int GetIconPath(out IntPtr path);
    [PreserveSig] int SetIconPath(IntPtr path, IntPtr context);
    [PreserveSig] int GetGroupingParam(out Guid group);
    [PreserveSig] int SetGroupingParam(IntPtr group, IntPtr context);
    [PreserveSig] int RegisterAudioSessionNotification(IntPtr listener);
    [PreserveSig] int UnregisterAudioSessionNotification(IntPtr listener);
    [PreserveSig] int GetSessionIdentifier([MarshalAs(UnmanagedType.LPWStr)] out string id);
    [PreserveSig] int GetSessionInstanceIdentifier(out IntPtr id);
    [PreserveSig] int GetProcessId(out uint pid);
  }

  [ComImport, Guid("87CE5498-68D6-44E5-9215-6DA47EF883D8"), InterfaceType(ComInterfaceType.InterfaceIsIUnknown)]
  interface ISimpleAudioVolume {
    [PreserveSig] int SetMasterVolume(float level, ref Guid context);
    [PreserveSig] int GetMasterVolume(out float level);
  }

  public class SessionRow {
    public uint Pid;
    public string Name = "";
    public string Path = "";
    public float Volume = -1;
    public int State = -1;
  }

  public static class Mixer {
    const int Playback = 0, ConsoleRole = 0, InProcess = 1;

    public static List<SessionRow> List() {
      var rows = new List<SessionRow>();
      foreach (var session in Sessions()) {
        var row = new SessionRow { Pid = ProcessOf(session) };
        int state;
        if (session.GetState(out state) >= 0) row.State = state;
        float level;
        var volume = session as ISimpleAudioVolume;
        if (volume != null && volume.GetMasterVolume(out level) >= 0) row.Volume = level;
        Name(row);
        string id;
        if (row.Path == "" && session.GetSessionIdentifier(out id) >= 0 && id != null) row.Path = id;
        rows.Add(row);
      }
      return rows;
    }

    public static bool SetVolume(uint pid, float level) {
      bool isSet = false;
      var nobody = Guid.Empty;
      foreach (var session in Sessions()) {
        var volume = session as ISimpleAudioVolume;
        if (ProcessOf(session) != pid || volume == null) continue;
        if (volume.SetMasterVolume(level, ref nobody) >= 0) isSet = true;
      }
      return isSet;
    }

    // All sessions in the mixer except that of the system sounds, which has no process.
    static List<IAudioSessionControl2> Sessions() {
      var devices = (IMMDeviceEnumerator)(object)new MMDeviceEnumerator();
      IMMDevice device;
      if (devices.GetDefaultAudioEndpoint(Playback, ConsoleRole, out device) < 0 || device == null) {
        throw new Exception("no_render_endpoint");
      }
      var id = typeof(IAudioSessionManager2).GUID;
      object manager;
      if (device.Activate(ref id, InProcess, IntPtr.Zero, out manager) < 0 || manager == null) {
        throw new Exception("activate_failed");
      }
      IAudioSessionEnumerator all;
      ((IAudioSessionManager2)manager).GetSessionEnumerator(out all);
      int count;
      all.GetCount(out count);
      var sessions = new List<IAudioSessionControl2>();
      for (int index = 0; index < count; index++) {
        IAudioSessionControl2 session;
        if (all.GetSession(index, out session) < 0 || session == null || ProcessOf(session) == 0) continue;
        sessions.Add(session);
      }
      return sessions;
    }

    static uint ProcessOf(IAudioSessionControl2 session) {
      uint pid;
      return session.GetProcessId(out pid) >= 0 ? pid : 0;
    }

    static void Name(SessionRow row) {
      try {
        using (var process = Process.GetProcessById((int)row.Pid)) {
          row.Name = process.ProcessName;
          row.Path = process.MainModule.FileName;
        }
      } catch (Exception) {
        // The process has ended, or has higher rights than the helper.
      }
    }
  }
}
'@

function Initialize-Mixer {
  if (-not ('VeskLocalMedia.Mixer' -as [Type])) { Add-Type -TypeDefinition $mixerSource -IgnoreWarnings }
}

function Get-MixerRows {
  Initialize-Mixer
  foreach ($row in [VeskLocalMedia.Mixer]::List()) {
    @{ pid = $row.Pid; name = $row.Name; path = $row.Path; volume = $row.Volume; state = $row.State }
  }
}

# Commands: each answers the fields of its reply, or the reason of its failure

$running = $true
$watching = ''

$commands = @{
  ping = { @{ } }
  watch = { param($command) $script:watching = [string]$command.session; @{ watching = $script:watching } }
  sessions = { @{ currentId = Get-CurrentId; sessions = @(Get-Rows) } }
  audioSessions = { @{ audio = @(Get-MixerRows) } }
  setVolume = {
    param($command)
    Initialize-Mixer
    @{ applied = [VeskLocalMedia.Mixer]::SetVolume([uint32]$command.pid, [float]$command.volume) }
  }
}

$sessionCommands = @{
  snapshot = { param($session) @{ currentId = Get-CurrentId; snap = Get-Snapshot $session } }
  art = {
    param($session, $command)
    Get-Art $session $(if ($null -eq $command.maxBytes) { 75000 } else { $command.maxBytes })
  }
  control = {
    param($session, $command)
    $operation = switch ([string]$command.verb) {
      'play' { $session.TryPlayAsync() }
      'pause' { $session.TryPauseAsync() }
      'next' { $session.TrySkipNextAsync() }
      'previous' { $session.TrySkipPreviousAsync() }
      default { throw 'bad_verb' }
    }
    @{ applied = Wait-Operation $operation ([bool]) }
  }
  seek = {
    param($session, $command)
    $ticks = [long][Math]::Max(0, [Math]::Round([double]$command.position * 10000000))
    @{ applied = Wait-Operation ($session.TryChangePlaybackPositionAsync($ticks)) ([bool]) }
  }
}

function Get-Reply($command) {
  $name = [string]$command.cmd
  if ($commands.ContainsKey($name)) { return & $commands[$name] $command }
  if (-not $sessionCommands.ContainsKey($name)) { return @{ failure = 'unknown_command' } }
  $session = Find-Session ([string]$command.session)
  if ($null -eq $session) { return @{ failure = 'session_not_found' } }
  & $sessionCommands[$name] $session $command
}

function Invoke-Line([string]$line) {
  $command = ConvertFrom-Json $line
  if ($command.cmd -eq 'quit') { $script:running = $false; return }
  $reply = Get-Reply $command
  if ($reply.failure -and $null -eq $command.id) { return Write-Failure $reply.failure }
  if ($reply.failure) { $reply = @{ ok = $false; error = $reply.failure } } else { $reply.ok = $true }
  $reply.t = 'reply'
  $reply.id = $command.id
  Write-Frame $reply
}

function Write-Poll {
  $sessions = @(Get-Rows)
  $snap = $null
  try {
    $session = Find-Session $watching
    if ($null -ne $session) { $snap = Get-Snapshot $session }
  } catch { }
  $now = [DateTimeOffset]::UtcNow.ToUnixTimeMilliseconds()
  Write-Frame @{ t = 'poll'; ts = $now; currentId = Get-CurrentId; sessions = $sessions; snap = $snap }
}

try { $null = Get-Manager } catch {
  Write-Failure "smtc_unavailable:$($_.Exception.Message)"
  exit 3
}
Write-Frame @{ t = 'ready'; ps = $PSVersionTable.PSVersion.ToString(); pid = $PID; pollMs = $pollMs }

# A stopwatch: if the PC's clock were used and put back, no player would be polled until it has caught up.
$clock = [Diagnostics.Stopwatch]::StartNew()
$nextPoll = 0
$nextLine = $null
while ($running) {
  if ($null -eq $nextLine) { $nextLine = $reader.ReadLineAsync() }
  $untilPoll = [Math]::Max(25, $nextPoll - $clock.ElapsedMilliseconds)
  try { $hasLine = $nextLine.Wait([int][Math]::Min($pollMs, $untilPoll)) } catch { break }
  if ($hasLine) {
    $line = $nextLine.Result
    $nextLine = $null
    if ($null -eq $line) { break } # The app is gone.
    try { if ($line.Trim()) { Invoke-Line $line } } catch { Write-Failure "command_failed:$($_.Exception.Message)" }
    continue # Waiting commands go before a poll.
  }
  if ($clock.ElapsedMilliseconds -lt $nextPoll) { continue }
  $nextPoll = $clock.ElapsedMilliseconds + $pollMs
  try { Write-Poll } catch {
    Write-Failure "poll_failed:$($_.Exception.Message)"
    $manager = $null
  }
}
exit 0

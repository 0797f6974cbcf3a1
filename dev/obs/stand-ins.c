/*
 * An OBS plugin for tests and `npm start`: inputs that OBS has on Windows but not on Debian, a virtual camera that
 * starts, and a SIGINT that ends OBS without a crash.
 */
#include <fcntl.h>
#include <math.h>
#include <pthread.h>
#include <signal.h>
#include <spawn.h>
#include <stdlib.h>
#include <unistd.h>

#include <obs-module.h>
#include <util/platform.h>

OBS_DECLARE_MODULE()

#define LENGTH(array) (sizeof(array) / sizeof *(array))
#define SAMPLE_RATE 48000
#define VIDEO (OBS_SOURCE_VIDEO | OBS_SOURCE_CUSTOM_DRAW)
#define AUDIO OBS_SOURCE_AUDIO

/* ---- The signal SIGUSR1 simulates a crash of OBS on Windows: OBS writes a report and hangs, but doesn't end ---- */

static char crash_report[4096];

static void crash(int number)
{
  UNUSED_PARAMETER(number);
  close(open(crash_report, O_CREAT | O_WRONLY, 0600));
}

static void crash_when_told(void)
{
  char folder[4000];
  snprintf(folder, sizeof folder, "%s/obs-studio/crashes", getenv("XDG_CONFIG_HOME"));
  os_mkdirs(folder);
  snprintf(crash_report, sizeof crash_report, "%s/Crash %d.txt", folder, getpid());
  signal(SIGUSR1, crash);
}

/* ---- The inputs that OBS has on Windows ---- */

struct choice {
  const char *label, *value;
};

struct kind {
  const char *id, *name;
  uint32_t flags;
  uint32_t color; /* as 0xAABBGGRR */
  uint32_t width, height;
  const char *property; /* the list in which a streamer chooses the device or window */
  struct choice choices[2];
};

static struct kind kinds[] = {
  {"browser_source", "Browser", VIDEO | AUDIO, 0xFF804020, 800, 600, NULL, {{0}}},
  {"dshow_input", "Video Capture Device", VIDEO | AUDIO, 0xFF208040, 1920, 1080, "video_device_id",
   {{"Test Camera", "Test Camera:usb-1"}, {"Second Camera", "Second Camera:usb-2"}}},
  {"game_capture", "Game Capture", VIDEO, 0xFF2020C0, 1920, 1080, "window",
   {{"[game.exe]: Test Game", "Test Game:GameClass:game.exe"}}},
  {"window_capture", "Window Capture", VIDEO, 0xFFC0C020, 1920, 1080, "window",
   {{"[notepad.exe]: Untitled", "Untitled:Notepad:notepad.exe"}}},
  {"monitor_capture", "Display Capture", VIDEO, 0xFFC020C0, 1920, 1080, "monitor_id", {{"Display 1", "DISPLAY#1"}}},
  {"wasapi_input_capture", "Audio Input Capture", AUDIO, 0, 0, 0, "device_id",
   {{"Default", "default"}, {"Test Microphone", "{mic-1}"}}},
  {"wasapi_output_capture", "Audio Output Capture", AUDIO, 0, 0, 0, "device_id", {{"Default", "default"}}},
  {"wasapi_process_output_capture", "Application Audio Capture", AUDIO, 0, 0, 0, "window",
   {{"[music.exe]: Music", "Music:Player:music.exe"}}},
};

struct input {
  const struct kind *kind;
  obs_source_t *source;
  uint32_t width, height;
  uint32_t stalls;     /* for how many seconds OBS draws nothing */
  double life;         /* seconds after which OBS crashes because it shows a scene with this input; 0 means never */
  double dark;         /* seconds until a camera shows its picture again after a change of its settings */
  double tone;         /* in Hz; 0 means silence */
  double phase;        /* in radians */
  double samples_owed; /* the part of a sample that the last frame has left over */
  obs_source_t *page;  /* the picture of a web page, drawn by a headless Chromium */
  char drawn[4096];    /* size and address of the web page in that picture */
  obs_source_t *video; /* the picture of a game capture, from a video file */
};

extern char **environ;

/*
 * Chromium draws the page into a file, which OBS's own image input shows. This needs VESK_DRAWS_PAGES, because a test
 * with hundreds of pages would otherwise start hundreds of Chromiums.
 *
 * In some windows lower than 150 pixels, Chromium draws only the top of a page. A low page therefore gets a higher
 * window, whose picture ffmpeg cuts.
 */
static void show_page(struct input *input, const char *url)
{
  char wanted[4096], file[256], command[8192];
  snprintf(wanted, sizeof wanted, "%u:%u %s", input->width, input->height, url);
  if (!*url || strchr(url, '\'') || strcmp(wanted, input->drawn) == 0)
    return;
  strcpy(input->drawn, wanted);
  snprintf(file, sizeof file, "%s/page-%p.png", getenv("XDG_RUNTIME_DIR"), (void *)input);
  snprintf(command, sizeof command,
           "page=%s; chromium --headless=new %s --hide-scrollbars --default-background-color=00000000 "
           "--user-data-dir=$page.d --screenshot=$page.new.png --window-size=%u,%u '%s' >/dev/null 2>&1 && "
           "ffmpeg -nostdin -v error -y -i $page.new.png -vf crop=%u:%u:0:0 $page.cut.png && mv $page.cut.png $page; "
           "rm -rf $page.d $page.new.png",
           file, geteuid() == 0 ? "--no-sandbox" : "", input->width, input->height < 150 ? 150 : input->height, url,
           input->width, input->height);
  char *argv[] = {"sh", "-c", command, NULL};
  pid_t pid;
  posix_spawn(&pid, "/bin/sh", NULL, NULL, argv, environ);
  if (!input->page) {
    obs_data_t *settings = obs_data_create();
    obs_data_set_string(settings, "file", file);
    input->page = obs_source_create_private("image_source", NULL, settings);
    obs_data_release(settings);
    obs_source_inc_showing(input->page);
  }
}

static void show_video(struct input *input, const char *file)
{
  if (!*file || input->video)
    return;
  obs_data_t *settings = obs_data_create();
  obs_data_set_string(settings, "local_file", file);
  obs_data_set_bool(settings, "looping", true);
  obs_data_set_bool(settings, "restart_on_activate", false);
  input->video = obs_source_create_private("ffmpeg_source", NULL, settings);
  obs_data_release(settings);
  obs_source_inc_active(input->video);
}

static const char *input_name(void *kind)
{
  return ((struct kind *)kind)->name;
}

static void input_update(void *data, obs_data_t *settings)
{
  struct input *input = data;
  input->width = (uint32_t)obs_data_get_int(settings, "width");
  input->height = (uint32_t)obs_data_get_int(settings, "height");
  input->tone = obs_data_get_double(settings, "tone");
  input->stalls = (uint32_t)obs_data_get_int(settings, "stalls");
  input->life = obs_data_get_double(settings, "deadlyAfter");
  if (strcmp(input->kind->id, "dshow_input") == 0)
    input->dark = 0.5;
  if (strcmp(input->kind->id, "browser_source") == 0 && getenv("VESK_DRAWS_PAGES"))
    show_page(input, obs_data_get_string(settings, "url"));
  if (strcmp(input->kind->id, "game_capture") == 0)
    show_video(input, obs_data_get_string(settings, "video"));
}

static void *input_create(obs_data_t *settings, obs_source_t *source)
{
  /* The input never gets ready, and OBS waits for it. */
  while (obs_data_get_bool(settings, "hangs"))
    sleep(1);
  struct input *input = bzalloc(sizeof *input);
  input->source = source;
  for (size_t i = 0; i < LENGTH(kinds); i++)
    if (strcmp(kinds[i].id, obs_source_get_id(source)) == 0)
      input->kind = &kinds[i];
  input_update(input, settings);
  return input;
}

static void input_destroy(void *data)
{
  struct input *input = data;
  if (input->page) {
    obs_source_dec_showing(input->page);
    obs_source_release(input->page);
  }
  if (input->video) {
    obs_source_dec_active(input->video);
    obs_source_release(input->video);
  }
  bfree(input);
}

static uint32_t input_width(void *input)
{
  return ((struct input *)input)->width;
}

static uint32_t input_height(void *input)
{
  return ((struct input *)input)->height;
}

static void input_defaults(void *data, obs_data_t *settings)
{
  const struct kind *kind = data;
  if (!(kind->flags & OBS_SOURCE_VIDEO))
    return;
  obs_data_set_default_int(settings, "width", kind->width);
  obs_data_set_default_int(settings, "height", kind->height);
}

static obs_properties_t *input_properties(void *input, void *data)
{
  const struct kind *kind = data;
  obs_properties_t *properties = obs_properties_create();
  UNUSED_PARAMETER(input);
  if (kind->property) {
    obs_property_t *list = obs_properties_add_list(properties, kind->property, kind->property, OBS_COMBO_TYPE_LIST,
                                                   OBS_COMBO_FORMAT_STRING);
    for (size_t i = 0; i < LENGTH(kind->choices) && kind->choices[i].label; i++)
      obs_property_list_add_string(list, kind->choices[i].label, kind->choices[i].value);
  }
  return properties;
}

static void input_render(void *data, gs_effect_t *effect)
{
  const struct input *input = data;
  gs_effect_t *solid = obs_get_base_effect(OBS_EFFECT_SOLID);
  struct vec4 color;
  UNUSED_PARAMETER(effect);
  if (input->dark > 0)
    return;
  obs_source_t *picture = input->video ? input->video : input->page;
  if (picture && obs_source_get_width(picture)) {
    obs_source_video_render(picture);
    return;
  }
  vec4_from_rgba(&color, input->kind->color);
  gs_effect_set_vec4(gs_effect_get_param_by_name(solid, "color"), &color);
  while (gs_effect_loop(solid, "Solid"))
    gs_draw_sprite(NULL, 0, input->width, input->height);
}

/* OBS calls this function before each frame. */
static void input_tick(void *data, float seconds)
{
  static float samples[SAMPLE_RATE]; /* all inputs can share the samples, because they run on the same thread */
  struct input *input = data;
  while (access(crash_report, F_OK) == 0)
    sleep(1);
  os_sleep_ms(input->stalls * 1000);
  input->stalls = 0;
  input->dark -= seconds;
  if (input->life > 0 && obs_source_active(input->source) && (input->life -= seconds) <= 0)
    raise(SIGKILL);
  if (input->tone <= 0)
    return;

  input->samples_owed = fmin(input->samples_owed + seconds * SAMPLE_RATE, SAMPLE_RATE);
  uint32_t count = (uint32_t)input->samples_owed;
  input->samples_owed -= count;
  if (count == 0)
    return;

  for (uint32_t i = 0; i < count; i++) {
    samples[i] = 0.2f * (float)sin(input->phase);
    input->phase = fmod(input->phase + input->tone * 2 * M_PI / SAMPLE_RATE, 2 * M_PI);
  }
  struct obs_source_audio audio = {
    .data = {(uint8_t *)samples},
    .frames = count,
    .speakers = SPEAKERS_MONO,
    .format = AUDIO_FORMAT_FLOAT,
    .samples_per_sec = SAMPLE_RATE,
    .timestamp = os_gettime_ns(),
  };
  obs_source_output_audio(input->source, &audio);
}

static void register_input(struct kind *kind)
{
  struct obs_source_info info = {
    .id = kind->id,
    .type = OBS_SOURCE_TYPE_INPUT,
    .output_flags = kind->flags | OBS_SOURCE_DO_NOT_DUPLICATE,
    .type_data = kind,
    .get_name = input_name,
    .create = input_create,
    .destroy = input_destroy,
    .update = input_update,
    .get_defaults2 = input_defaults,
    .get_properties2 = input_properties,
    .video_tick = input_tick,
  };
  if (kind->flags & OBS_SOURCE_VIDEO) {
    info.get_width = input_width;
    info.get_height = input_height;
    info.video_render = input_render;
  }
  obs_register_source(&info);
}

/* ---- A virtual camera that takes every frame and shows it nowhere ---- */

static const char *camera_name(void *type)
{
  UNUSED_PARAMETER(type);
  return "Virtual Camera";
}

static void *camera_create(obs_data_t *settings, obs_output_t *output)
{
  UNUSED_PARAMETER(settings);
  return output;
}

static void camera_destroy(void *output)
{
  UNUSED_PARAMETER(output);
}

static bool camera_start(void *output)
{
  return obs_output_can_begin_data_capture(output, 0) && obs_output_begin_data_capture(output, 0);
}

static void camera_stop(void *output, uint64_t timestamp)
{
  UNUSED_PARAMETER(timestamp);
  obs_output_end_data_capture(output);
}

static void camera_frame(void *output, struct video_data *frame)
{
  UNUSED_PARAMETER(output);
  UNUSED_PARAMETER(frame);
}

static void register_camera(void)
{
  struct obs_output_info info = {
    .id = "virtualcam_output",
    .flags = OBS_OUTPUT_VIDEO,
    .get_name = camera_name,
    .create = camera_create,
    .destroy = camera_destroy,
    .start = camera_start,
    .stop = camera_stop,
    .raw_video = camera_frame,
  };
  obs_register_output(&info);
}

/* OBS's own video device plugin has already reported that there is no virtual camera. This report replaces it. */
static void announce_camera(void)
{
  obs_data_t *answer = obs_data_create();
  obs_data_set_bool(answer, "vcamEnabled", true);
  obs_apply_private_data(answer);
  obs_data_release(answer);
}

/* ---- These functions end OBS safely ----
 * OBS closes its window inside its SIGINT handler, which crashes or hangs while the UI thread is busy. Here the handler
 * only wakes a thread by a byte, and that thread asks the UI thread to run OBS's own handler.
 */

static struct sigaction obs_action;
static int signal_pipe[2];
static pthread_t signal_thread;
static bool signal_thread_runs;

static void on_interrupt(int number)
{
  ssize_t written = write(signal_pipe[1], "", 1);
  UNUSED_PARAMETER(number);
  UNUSED_PARAMETER(written);
}

static void close_obs(void *unused)
{
  UNUSED_PARAMETER(unused);
  obs_action.sa_handler(SIGINT);
}

static void *wait_for_interrupt(void *unused)
{
  char byte;
  while (read(signal_pipe[0], &byte, 1) == 1)
    obs_queue_task(OBS_TASK_UI, close_obs, NULL, false);
  return unused;
}

static void take_over_interrupt(void)
{
  struct sigaction action = {.sa_handler = on_interrupt, .sa_flags = SA_RESTART};
  if (pipe(signal_pipe) != 0)
    return;
  signal_thread_runs = pthread_create(&signal_thread, NULL, wait_for_interrupt, NULL) == 0;
  if (signal_thread_runs)
    sigaction(SIGINT, &action, &obs_action);
}

/* ---- A bad start: OBS answers requests, but hangs when it is asked to create a scene ---- */

static pthread_t start_thread;

static void hang_on_scene(void *unused, calldata_t *data)
{
  UNUSED_PARAMETER(unused);
  /* At its start OBS creates a scene by itself, on the thread that has loaded this plugin. That must not hang. */
  while (obs_source_is_scene(calldata_ptr(data, "source")) && !pthread_equal(pthread_self(), start_thread))
    sleep(1);
}

/* A test creates the file `hangs-on-scenes` to make the next start a bad start. The file counts only once. */
static void start_badly_if_told(void)
{
  char file[4096];
  snprintf(file, sizeof file, "%s/hangs-on-scenes", getenv("XDG_RUNTIME_DIR"));
  start_thread = pthread_self();
  if (unlink(file) == 0)
    signal_handler_connect(obs_get_signal_handler(), "source_create", hang_on_scene, NULL);
}

/* ---- OBS calls these functions when it loads and unloads the plugin ---- */

bool obs_module_load(void)
{
  for (size_t i = 0; i < LENGTH(kinds); i++)
    register_input(&kinds[i]);
  register_camera();
  start_badly_if_told();
  crash_when_told();
  return true;
}

void obs_module_post_load(void)
{
  announce_camera();
  take_over_interrupt();
}

void obs_module_unload(void)
{
  if (!signal_thread_runs)
    return;
  signal(SIGINT, SIG_IGN);
  close(signal_pipe[1]);
  pthread_join(signal_thread, NULL);
}

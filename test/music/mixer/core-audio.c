/*
 * Simulates Windows' Core Audio with three sounds, two of which belong to the same program. The lists of its methods
 * come from the headers of Windows: if the app's script expects a method in the wrong place, the test fails.
 */
#define COBJMACROS
#define CINTERFACE
#define INITGUID
#include <windows.h>
#include <initguid.h>
#include <mmdeviceapi.h>
#include <audiopolicy.h>

extern int puts(const char *);
extern void exit(int);

typedef struct {
  IAudioSessionControl2 control;
  ISimpleAudioVolume volume;
  DWORD pid;
  AudioSessionState state;
  float level;
} Session;

static IAudioSessionControl2Vtbl control_methods;
static ISimpleAudioVolumeVtbl volume_methods;

static Session sessions[] = {
  { { &control_methods }, { &volume_methods }, 0, AudioSessionStateActive, 1 },
  { { &control_methods }, { &volume_methods }, 77, AudioSessionStateInactive, 1 },
  { { &control_methods }, { &volume_methods }, 77, AudioSessionStateActive, 1 },
};

#define IS(id, name) (memcmp(id, &IID_##name, sizeof(IID)) == 0)
#define SESSION_OF(member, pointer) ((Session *)((char *)(pointer) - __builtin_offsetof(Session, member)))

static HRESULT WINAPI wrong_method(void *self) {
  puts("the mixer declares a method in the wrong place");
  exit(1);
}
#define WRONG ((void *)wrong_method)

static ULONG WINAPI counted(void *self) { return 1; }
#define COUNTED .AddRef = (void *)counted, .Release = (void *)counted

/* The lookup of interfaces, for objects that have only one interface. */
#define QUERY(name)                                                       \
  static HRESULT WINAPI query_##name(name *self, REFIID id, void **out) { \
    *out = IS(id, IUnknown) || IS(id, name) ? self : NULL;                \
    return *out ? S_OK : E_NOINTERFACE;                                   \
  }

/* One of the sounds. */

static HRESULT WINAPI query_session(Session *self, REFIID id, void **out) {
  int is_control = IS(id, IUnknown) || IS(id, IAudioSessionControl) || IS(id, IAudioSessionControl2);
  *out = is_control ? (void *)&self->control : IS(id, ISimpleAudioVolume) ? (void *)&self->volume : NULL;
  return *out ? S_OK : E_NOINTERFACE;
}
static HRESULT WINAPI query_control(IAudioSessionControl2 *self, REFIID id, void **out) {
  return query_session(SESSION_OF(control, self), id, out);
}
static HRESULT WINAPI query_volume(ISimpleAudioVolume *self, REFIID id, void **out) {
  return query_session(SESSION_OF(volume, self), id, out);
}
static HRESULT WINAPI get_state(IAudioSessionControl2 *self, AudioSessionState *state) {
  *state = SESSION_OF(control, self)->state;
  return S_OK;
}
static HRESULT WINAPI get_process(IAudioSessionControl2 *self, DWORD *pid) {
  *pid = SESSION_OF(control, self)->pid;
  return S_OK;
}
static HRESULT WINAPI get_identifier(IAudioSessionControl2 *self, LPWSTR *id) { return E_FAIL; }
static HRESULT WINAPI set_level(ISimpleAudioVolume *self, float level, LPCGUID context) {
  SESSION_OF(volume, self)->level = level;
  return S_OK;
}
static HRESULT WINAPI get_level(ISimpleAudioVolume *self, float *level) {
  *level = SESSION_OF(volume, self)->level;
  return S_OK;
}
static IAudioSessionControl2Vtbl control_methods = {
  query_control, COUNTED, get_state, WRONG, WRONG, WRONG, WRONG, WRONG, WRONG, WRONG, WRONG,
  .GetSessionIdentifier = get_identifier, WRONG, .GetProcessId = get_process, WRONG, WRONG,
};
static ISimpleAudioVolumeVtbl volume_methods = { query_volume, COUNTED, set_level, get_level, WRONG, WRONG };

/* The list of the sounds. */

QUERY(IAudioSessionEnumerator)
static HRESULT WINAPI get_count(IAudioSessionEnumerator *self, int *count) {
  *count = sizeof(sessions) / sizeof(*sessions);
  return S_OK;
}
static HRESULT WINAPI get_session(IAudioSessionEnumerator *self, int index, IAudioSessionControl **session) {
  *session = (IAudioSessionControl *)&sessions[index].control;
  return S_OK;
}
static IAudioSessionEnumeratorVtbl list_methods = { query_IAudioSessionEnumerator, COUNTED, get_count, get_session };
static IAudioSessionEnumerator list = { &list_methods };

QUERY(IAudioSessionManager2)
static HRESULT WINAPI get_list(IAudioSessionManager2 *self, IAudioSessionEnumerator **sessions) {
  *sessions = &list;
  return S_OK;
}
static IAudioSessionManager2Vtbl manager_methods = {
  query_IAudioSessionManager2, COUNTED, WRONG, WRONG, .GetSessionEnumerator = get_list, WRONG, WRONG, WRONG, WRONG,
};
static IAudioSessionManager2 manager = { &manager_methods };

QUERY(IMMDevice)
static HRESULT WINAPI activate(IMMDevice *self, REFIID id, DWORD context, PROPVARIANT *parameters, void **out) {
  return query_IAudioSessionManager2(&manager, id, out);
}
static IMMDeviceVtbl device_methods = { query_IMMDevice, COUNTED, activate, WRONG, WRONG, WRONG };
static IMMDevice device = { &device_methods };

QUERY(IMMDeviceEnumerator)
static HRESULT WINAPI get_default(IMMDeviceEnumerator *self, EDataFlow flow, ERole role, IMMDevice **out) {
  *out = flow == eRender && role == eConsole ? &device : NULL;
  return *out ? S_OK : E_FAIL;
}
static IMMDeviceEnumeratorVtbl devices_methods = {
  query_IMMDeviceEnumerator, COUNTED, WRONG, .GetDefaultAudioEndpoint = get_default, WRONG, WRONG, WRONG,
};
static IMMDeviceEnumerator devices = { &devices_methods };

/* The linker renames this function to `CoCreateInstance`, a name that the headers have taken. */
__attribute__((visibility("default"))) HRESULT WINAPI
create(REFCLSID class, LPUNKNOWN outer, DWORD context, REFIID id, LPVOID *out) {
  if (memcmp(class, &CLSID_MMDeviceEnumerator, sizeof(CLSID)) != 0) return REGDB_E_CLASSNOTREG;
  return query_IMMDeviceEnumerator(&devices, id, out);
}

/*
 * Ends a process and all processes that it has started, as Windows' `taskkill /PID <id> /T /F` does. Wine's own
 * taskkill doesn't know the option /T.
 */
#include <stdlib.h>
#include <string.h>
#include <windows.h>
#include <tlhelp32.h>

#define MAX_PROCESSES 4096

static PROCESSENTRY32 processes[MAX_PROCESSES];
static int count;

static void kill_tree(DWORD id)
{
  for (int i = 0; i < count; i++)
    if (processes[i].th32ParentProcessID == id && processes[i].th32ProcessID != id)
      kill_tree(processes[i].th32ProcessID);
  HANDLE process = id == GetCurrentProcessId() ? NULL : OpenProcess(PROCESS_TERMINATE, FALSE, id);
  if (process) TerminateProcess(process, 1);
}

int main(int argc, char **argv)
{
  HANDLE snapshot = CreateToolhelp32Snapshot(TH32CS_SNAPPROCESS, 0);
  processes[0].dwSize = sizeof *processes;
  for (BOOL found = Process32First(snapshot, processes); found && count < MAX_PROCESSES - 1;) {
    count++;
    processes[count].dwSize = sizeof *processes;
    found = Process32Next(snapshot, &processes[count]);
  }
  for (int i = 1; i + 1 < argc; i++)
    if (_stricmp(argv[i], "/PID") == 0) kill_tree(strtoul(argv[i + 1], NULL, 10));
  return 0;
}

/** The splash's one line of text: it keeps changing, so that a long start doesn't look like a frozen one. */
const FIRST = 'Starting up…';
const POOL = [
  'Warming the embers…',
  'Connecting your services…',
  'Preparing your studio…',
  'Loading your scenes…',
  'Polishing the overlays…',
  'Tuning the audio mixer…',
  'Syncing your channels…',
  'Calibrating the encoder…',
  'Lining up your sources…',
  'Checking your connections…',
  'Loading alerts & widgets…',
  'Arranging the control surface…',
  'Wiring up the cameras…',
  'Setting the stage…',
  'Dusting off the green room…',
  'Fetching your chat…',
  'Almost there…',
];
const SHORTEST_MS = 2400;
const UP_TO_MORE_MS = 1000;

/**
 * Shows the first line at once, and another line every few seconds. The returned function takes the status of the
 * start: a status with "ready" is shown and ends the changes, any other status is ignored.
 */
export function startStatusLine(show: (text: string) => void, random = Math.random): (status: unknown) => void {
  let queue = [FIRST, ...shuffled(POOL, random)];
  let timer: ReturnType<typeof setTimeout> | undefined;

  const next = () => {
    if (queue.length === 0) queue = shuffled(POOL, random);
    show(queue.shift() ?? FIRST);
    timer = setTimeout(next, SHORTEST_MS + Math.floor(random() * UP_TO_MORE_MS));
  };
  next();

  return (status) => {
    if (typeof status !== 'string' || !/ready/i.test(status)) return;
    clearTimeout(timer);
    show(status);
  };
}

/** Returns the lines in random order. Each order is as likely as any other. */
function shuffled(lines: readonly string[], random: () => number): string[] {
  const rest = [...lines];
  return lines.flatMap(() => rest.splice(Math.floor(random() * rest.length), 1));
}

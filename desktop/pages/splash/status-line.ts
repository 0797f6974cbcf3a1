/** The text keeps changing, so that a slow start doesn't look frozen. */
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

/** Returns a function for messages about the app's start. Only a message with the word "ready" is shown, and stays. */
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

/** Each order is as likely as any other. */
function shuffled(lines: readonly string[], random: () => number): string[] {
  const rest = [...lines];
  return lines.flatMap(() => rest.splice(Math.floor(random() * rest.length), 1));
}

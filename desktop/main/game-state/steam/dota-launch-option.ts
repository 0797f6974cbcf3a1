/** Dota 2 reports only with a launch option. The streamer has to add it: the app doesn't change Steam's settings. */
import type { DotaLaunchOptionWizard } from '#protocol/game-state.ts';

const DOTA_LAUNCH_OPTION = '-gamestateintegration';

export function dotaLaunchOptionInstructions(): DotaLaunchOptionWizard {
  const title = 'One more step for Dota 2';
  const steps = [
    'In Steam, right click Dota 2 and choose Properties.',
    'Find the Launch Options box on the General tab.',
    `Paste ${DOTA_LAUNCH_OPTION} into it. Keep anything that is already in there.`,
    'Close the box, then start Dota 2.',
  ];
  const notice = "Vesk will not edit Steam's settings for you, so this one is your click.";
  const numbered = steps.map((step, index) => `${index + 1}. ${step}`);
  return { option: DOTA_LAUNCH_OPTION, title, steps, notice, text: [title, ...numbered, notice].join('\n') };
}

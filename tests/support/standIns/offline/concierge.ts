/*
 * Drafts a starter kit from the owner's profile prompt and scripts the later run of its playbook.
 * The two are tied by `FIRST_LINE`: the kit's instructions begin with it, and the run has it in
 * lower case as its `words`, so both must change together.
 */
import type { ModelRequest } from '../modelStandIns.ts';
import type { OfflineScript } from './offlineScript.ts';

const FIRST_LINE = 'Put what is new on one page';

/** The run of the kit's workflow. */
export const starterRun: OfflineScript = {
  words: FIRST_LINE.toLowerCase(),
  tool: 'fetch_web',
  answer: () => [
    `**Needs you:** the quote for the bakery's shop sign has had no answer for nine days.

**On track:** three orders ship on Friday, and the paint has arrived.

I am a stand-in for an AI provider: this page was made up on this computer.`,
  ],
};

/** A starter kit around the owner's first priority. The profile is left to Tavrin's own draft. */
export function answerAsConcierge({ prompt }: Pick<ModelRequest, 'prompt'>): string | undefined {
  if (!prompt.startsWith('Here is what the owner said about themselves')) return undefined;
  // A value that is empty or begins with a bracket counts as not given.
  const line = (start: string) => new RegExp(`^${start}: ([^(\\n].*)`, 'm').exec(prompt)?.[1];
  // Priorities come before the mission, and only the first is kept: `Chase quotes; hire help`
  // gives `Chase quotes`.
  const [goal = ''] = (line('Ranked priorities .*?') ?? line('Mission') ?? 'Plan my week').split(';');
  const about = line('Context');
  return JSON.stringify({
    agent: {
      name: 'Marit',
      role: 'Business assistant',
      description: 'Gathers what matters, writes it up briefly and says what needs you.',
    },
    playbook: {
      name: goal.slice(0, 80),
      description: 'Collects what is new and puts it on one page.',
      instructions: `${FIRST_LINE}.\n\nThe subject: ${goal}. Begin with what needs my attention.`,
    },
    contextFiles: about ? [{ title: 'About the business', content: about, domain: 'company' }] : [],
    reasoning: `You put “${goal.slice(0, 200)}” first, so your kit starts there.`,
  });
}

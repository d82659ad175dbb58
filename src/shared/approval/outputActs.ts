/*
 * Words the card for each kind of thing that the output tool can add: rules, knowledge, skills,
 * automations, agents, small programs and to-dos. The place of the fields is settled first, in
 * `payload` or beside `kind`, and everything after reads from there. Each case then spreads a
 * common base and overrides what differs. A kind without a case gives undefined.
 */
import { isRecord, textOf } from '../isRecord.ts';
import { HOOK_EVENT_WORDS } from '../schemas/hook.ts';
import { onceAt, startsInWords } from '../workflowSchedule.ts';
import { approvalArgAt, type ArgPath } from './approvalArgs.ts';
import { tell, type CallToTell, type KnownAct } from './knownAct.ts';

/** Models also write the fields of a thing beside its kind. */
export const payloadPath = (args: Record<string, unknown>): ArgPath =>
  isRecord(args.payload) || typeof args.payload === 'string' ? ['payload'] : [];

const STEERS = 'It counts from now on, in other chats and runs too.';

const startOf = (payload: (name: string) => string | undefined): string => {
  // The cron text counts only for the type `schedule`; otherwise the event's words are used, and
  // an event without words reads as started by hand.
  const cron = payload('cron');
  if (payload('type') === 'schedule' && cron) return startsInWords(cron);
  const event = payload('triggerEvent') ?? '';
  return HOOK_EVENT_WORDS[event] ?? 'When you start it';
};

/** Home shows them all. */
const resultsOf = (args: Record<string, unknown>, at: ArgPath) =>
  tell(
    'Results',
    String(approvalArgAt(args, [...at, 'savesDocument'])) === 'true' ? 'Also saved under Documents' : '',
  );

/** What the output tool makes, by its kind. A document has a card of its own. */
export function outputAct({ args, name }: CallToTell): KnownAct | undefined {
  const at = payloadPath(args);
  // Bound to the place found above, so the cases needn't know which of the two shapes the model
  // wrote.
  const payload = (field: string) => textOf(approvalArgAt(args, [...at, field]));
  const called = payload('name') ?? payload('title') ?? 'Untitled';
  // `at` hands on the same place that `payload` reads from. `without` names what the title already
  // tells; a case that sets its own must spread this one into it, since the later key replaces the
  // whole list.
  const base = { at, without: ['kind', 'name', 'title'], confirm: 'Add' };
  // Only the exact word `always` gives the wider warning; a missing or different mode is told as
  // reading where it bears on the work.
  const isAlways = payload('activationMode') === 'always';
  const reach = isAlways
    ? 'Every agent reads it before all work.'
    : 'Agents read it where it bears on their work.';
  // The kind is read from the top of the arguments, even when the other fields stand in `payload`.
  switch (args.kind) {
    case 'guideline':
      return {
        ...base,
        title: `Add the rule “${called}” for your agents?`,
        does: `${reach} ${STEERS}`,
        words: 'rule',
        without: [...base.without, 'activationMode'],
      };
    case 'context_file':
      return {
        ...base,
        title: `Add “${called}” to what your agents know?`,
        does: `${reach} You find it in Knowledge.`,
        words: 'content',
        without: [...base.without, 'activationMode'],
      };
    case 'skill':
      return {
        ...base,
        title: `Teach your agents “${called}”?`,
        does: `They work by these instructions when a task calls for it. ${STEERS}`,
        words: 'instructions',
      };
    case 'hook':
      // Must come before the general return below, which promises a start without the owner.
      // Fields of a schedule or event may still be present here, so they are listed in `without`
      // too.
      if (payload('type') === 'manual')
        return {
          ...base,
          title: `Keep “${called}” as work that you can start?`,
          does: 'An agent does it whenever you or an agent starts it, and each time costs what its model costs.',
          confirm: 'Keep it',
          words: 'instruction',
          without: [...base.without, 'type', 'cron', 'triggerEvent', 'agentId', 'savesDocument'],
          // `name` turns the agent's id into what it stands for. Where it finds nothing, `tell`
          // gives an empty list and the row is missing.
          tells: () => [...resultsOf(args, at), ...tell('Done by', name(...at, 'agentId'))],
        };
      // A cron text that `onceAt` recognises as a single moment is asked about as "once", anything
      // else as "from now on". A hook started by an event has no need of a cron text, hence the
      // empty default.
      return {
        ...base,
        title: `Let “${called}” start by itself ${onceAt(payload('cron') ?? '') ? 'once' : 'from now on'}?`,
        does: `An agent then does this work by itself, and each time costs what its model costs. Before it writes to somebody else, it asks you. You can turn it off under ${payload('type') === 'schedule' ? 'Workflows, in its schedule' : 'Workflows › Automations'}.`,
        confirm: 'Turn on',
        words: 'instruction',
        without: [...base.without, 'type', 'cron', 'triggerEvent', 'agentId', 'savesDocument'],
        // The start is written without `tell`, as `startOf` has words for every case, and it
        // stands first.
        tells: () => [
          { label: 'Starts', text: startOf(payload) },
          ...resultsOf(args, at),
          ...tell('Done by', name(...at, 'agentId')),
        ],
      };
    case 'agent':
    // Both names of the kind share one card.
    case 'agent_config':
      return {
        ...base,
        title: `Add the agent “${called}”?`,
        does: 'It can then be given work in chats, runs and rooms. It gets no more rights than the agent that sets it up.',
        confirm: 'Add agent',
        labels: { role: 'Role', description: 'What for', tools: 'May use', restrictions: 'Must never' },
      };
    case 'custom_tool':
      // The code itself is given as the words to show, marked by `isCode`; the input schema is
      // listed in `without`.
      return {
        ...base,
        title: `Add the small program “${called}” as a tool?`,
        does: `Every agent may run it from then on. It calculates, and reaches neither files nor the internet.`,
        confirm: 'Add tool',
        labels: { description: 'What for' },
        words: 'code',
        isCode: true,
        without: [...base.without, 'inputSchema'],
      };
    case 'todo':
      return {
        ...base,
        title: `Add the to-do “${called}”?`,
        does: 'Puts it on your list. Nobody is told.',
        confirm: 'Add to-do',
        labels: { dueDate: 'Due', priority: 'Priority', assignedAgentId: 'For', playbookId: 'Workflow' },
        words: 'description',
      };
    // The caller must be ready for undefined, which also comes back when `kind` is missing.
    default:
      return undefined;
  }
}

/** What a room says of each kind of fact, without a model. */
import { countOf } from '#shared/countOf.ts';
import type { MomentDoor, MomentPayload, ProgramDefinition, RoomMoment } from '#shared/rooms/index.ts';
import type { RoomCopy } from './roomCopy.ts';

/** The room whose moments are being composed. */
export interface SpeakingRoom {
  workspaceId: string;
  program: ProgramDefinition;
  copy: RoomCopy;
}

/** A moment before it is given its speaker and, unless it brings one, its text. */
export type MomentFacts = Omit<RoomMoment, 'persona' | 'text'> & { text?: string };

export const openWorkDoor = (href: string, label = 'Open Work'): MomentDoor => ({
  id: 'open-work',
  label,
  kind: 'navigate',
  href,
  tone: 'primary',
});

/**
 * "Look" becomes "Look." while "Done!" stays as it is. Only the last character counts, so a
 * trailing space would hide a stop that is already there, and an empty text would become a lone
 * full stop.
 */
const withStop = (text: string) => (/[.?!]$/.test(text) ? text : `${text}.`);
/**
 * Drops false, undefined and empty parts, which lets callers write a condition and its sentence as
 * one argument with no stray spaces when the condition fails.
 */
const sentences = (...parts: unknown[]) => parts.filter(Boolean).join(' ');

/**
 * The wording follows the kind of stop. Off and failed have fixed texts, and the stored reason is
 * told only for the remaining kinds.
 */
export function backgroundStoppedText(background: MomentPayload['background']): string {
  if (!background) return 'I paused background checks.';
  const { kind, reason, sourceLabel } = background;
  if (kind === 'off')
    return `Background checks are off. Turn them on and I'll check ${sourceLabel ?? 'for new work'} on schedule.`;
  if (kind === 'failed') {
    return `My last ${sourceLabel ?? 'background'} check didn't finish. The one before it didn't either, so I paused background checks until you take a look.`;
  }
  // A blank reason must be dropped before withStop sees it, or the message would end in a full
  // stop standing alone.
  return sentences('I paused background checks.', reason.trim() && withStop(reason.trim()));
}

function shortDate(time: string): string {
  // A time that can't be parsed shows its first ten characters instead of "Invalid Date". A valid
  // one is given in the local time zone of the process, so a time near midnight may show the
  // neighbouring day.
  const date = new Date(time);
  return Number.isNaN(date.getTime())
    ? time.slice(0, 10)
    : date.toLocaleDateString('en-US', { month: 'short', day: 'numeric' });
}

export function appProblemText(problem: NonNullable<MomentPayload['appProblem']>): string {
  const subject = problem.subject.trim() || 'this room';
  // All the lines are built before one is picked, so each must hold for whatever subject comes in.
  // Those that end with the subject pass it through withStop, since it may already be a full
  // sentence.
  const lines = {
    auth: `${subject} needs you to sign in again. I can't use it here until then.`,
    connection: `This room needs ${subject}, and it isn't connected here yet.`,
    missing_tool: `This room can't use ${subject}, so that work stopped.`,
    tool_error: `${subject} returned an error, so that work stopped. Try again once it responds.`,
    missing_teammate: `This room is missing a teammate for: ${withStop(subject)}`,
    blocked_run: `I couldn't finish "${subject}". Your saved answers are kept. Retry it from the card in Work.`,
    health_check: `Room health check: ${withStop(subject)}`,
  };
  // The count is told only for a repeat: 3 adds "This came up 3 times since" and the day of the
  // first occurrence, while 1 adds nothing.
  return sentences(
    lines[problem.reason],
    !problem.onCard && 'I kept it off Work.',
    problem.count > 1 && `This came up ${problem.count} times since ${shortDate(problem.since)}.`,
  );
}

/**
 * Two sources read as "A or B". Any reason other than the two tested here is told as a missing
 * key.
 */
function sourcesBlockedText({ reason, sources }: NonNullable<MomentPayload['sourcesBlocked']>): string {
  const blocked = `I can't search ${sources.join(' or ')}`;
  if (reason === 'signed_out') return `${blocked} while you're signed out. Sign in, and I can search again.`;
  if (reason === 'status_unreachable') return `${blocked} right now: I couldn't check your account's access.`;
  return `${blocked} without a key. Add your own, and I can search again.`;
}

function askText({
  step,
  question,
  sourceLabel,
  schedule,
  cost,
  webAccess,
  appProblem,
  background,
  sourcesBlocked,
}: MomentPayload): string {
  // Facts in the payload win over the step. That is how the app_problem step gets its text, having
  // no case in the switch below; a new kind of fact needs its own test up here or its own case
  // there.
  if (appProblem) return appProblemText(appProblem);
  if (sourcesBlocked) return sourcesBlockedText(sourcesBlocked);
  if (webAccess)
    return `May I search and read the web for "${webAccess.title}"? ${withStop(webAccess.reason.trim())}`;
  switch (step) {
    case 'background_stopped':
      return backgroundStoppedText(background);
    case 'source':
      return `I need ${sourceLabel ?? 'a source'} before I can start. Connect it and I'll take it from there.`;
    case 'goal':
      return "What should this room achieve for you? Tell me in a sentence, and I'll weigh my work by it.";
    case 'priorities':
      return "Is there anything I should always put first, or always leave alone? Tell me, and I'll keep it as a standing rule.";
    case 'direvi':
      // Without a schedule the question says "on its schedule", and without a cost the middle
      // sentence disappears.
      return sentences(
        `Shall I do this ${schedule ?? 'on its schedule'}, without being asked?`,
        cost && `It costs about ${cost} each time.`,
        'You can turn it off at any time under Schedule.',
      );
    default:
      return question ?? 'Something in this room needs your attention.';
  }
}

function progressText({ staged = 0, stagedBySource = [], found = 0 }: MomentPayload, copy: RoomCopy): string {
  if (staged === 0) return `I'm searching for ${copy.searchNoun} now.`;
  // Finds of unknown source are left out of the list but still count in the total. With 5 staged,
  // 3 from one named source and 2 unknown, the text gives 5 in all and names only the 3, so the
  // list need not add up.
  const named = stagedBySource
    .filter(({ source }) => source !== 'unknown')
    .map((group) => `${group.staged} from ${group.source}`);
  return sentences(
    `I'm still searching: ${countOf(staged, copy.searchUnit, copy.searchNoun)} to weigh so far${named.length > 0 ? ` (${named.join(', ')})` : ''}.`,
    found > 0 && `${found} made the cut already.`,
  );
}

function resultText({ found = 0, top, rejected, bar }: MomentPayload, copy: RoomCopy): string {
  // The missing top entry decides this, not found: without one there is nothing to name in the
  // sentences below.
  if (!top) return `I've finished, with no new ${copy.searchNoun} this time.`;
  // The score is tested against null and not for truth, so a fit of 0 is still shown. The deadline
  // is cut to its first ten characters, which leaves the day of an ISO time.
  const details = [
    top.agency,
    top.score !== null && `fit ${top.score}`,
    top.deadline && `due ${top.deadline.slice(0, 10)}`,
  ].filter(Boolean);
  const named = `"${top.title}"${details.length > 0 ? ` (${details.join(', ')})` : ''}`;
  // With exactly one find the entry itself is the news; with more it becomes the place to start. A
  // count of 0 left out, or none given, drops the second sentence.
  return sentences(
    found === 1
      ? `I have 1 new ${copy.searchUnit}: ${named}.`
      : `I have ${found} new ${copy.searchNoun}. Start with ${named}.`,
    rejected && `I left out ${rejected} more that ${bar ? `fell short of ${bar}` : "didn't fit"}.`,
  );
}

function receiptText({ eventKind, candidateCount = 0, entityName, impact }: MomentPayload): string {
  // The quotes belong to the name, so a receipt without one reads "go by that" and not an empty
  // pair of quotes.
  const rule = entityName ? `"${entityName}"` : 'that';
  if (eventKind === 'candidates') {
    return `I noted ${countOf(candidateCount, 'fact', 'facts')} about your company from what you said. I'll rely on ${candidateCount === 1 ? 'it' : 'them'} once you confirm.`;
  }
  if (eventKind === 'rule_confirmed') return `Confirmed. I'll go by ${rule} from now on.`;
  if (eventKind === 'rule_dropped') return `I no longer go by ${rule}.`;
  // Reached by any other event. With no impact there is no title or fit to quote, so the text
  // stays general.
  if (!impact) return `I weighed the open work again in the light of ${rule}.`;
  // count includes the entry named in the first sentence, so a count of 3 reports 2 others and a
  // count of 1 adds nothing. When before is null there was no earlier fit to compare, and the text
  // says what the fit is instead of how it moved.
  const { count, title, before, after } = impact;
  return sentences(
    `In the light of ${rule}, the fit of "${title}" ${before === null ? `is ${after}` : `moved from ${before} to ${after}`}.`,
    count > 1 && `${countOf(count - 1, 'other', 'others')} changed too.`,
  );
}

/**
 * Picks the wording by type alone, from the payload and the room's own nouns. It reads nothing
 * else but the clock's time zone, through shortDate, and stores nothing, so the same facts can be
 * rendered again at will.
 */
export function renderMomentTemplate(
  type: RoomMoment['type'],
  payload: MomentPayload,
  copy: RoomCopy,
): string {
  switch (type) {
    case 'scan_progress':
      return progressText(payload, copy);
    case 'scan_result':
      return resultText(payload, copy);
    case 'exception':
      return `${payload.playbookName ? `"${payload.playbookName}"` : 'One of my runs'} didn't finish: ${withStop(payload.error ?? 'it failed')}`;
    case 'receipt':
      return receiptText(payload);
    // The narrative is preferred to the summary. With neither, the result is empty text, so a
    // caller can't count on words here.
    case 'review_result':
      return payload.reviewNarrative ?? payload.reviewSummary ?? '';
    case 'setup_ask':
    case 'direvi_ask':
      return askText(payload);
    case 'invite':
      return 'This takes a few minutes. Ask me anything while I work, or tell me what I should know.';
  }
}

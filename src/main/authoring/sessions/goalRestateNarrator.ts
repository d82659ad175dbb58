/*
 * Writes a system message that repeats the session's goal into its chat, once requirements are set
 * or the session becomes ready. It reads the session, looks through the latest messages for a run
 * of words from the goal, and inserts the recap if there is none. A failure is logged and
 * swallowed, so the caller's own change stands.
 */
import { eq, sql } from 'drizzle-orm';
import { chatMessages, getDb, timestamp } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { generateId } from '#shared/ids.ts';
import { OPEN_STATES } from '#shared/schemas/authoringSession.ts';
import { getById } from './sessionRows.ts';

const log = createLogger('goal-restate-narrator');

const RESTATE_LOOKBACK = 4;
const MIN_OBJECTIVE_OVERLAP_WORDS = 4;
const MIN_OBJECTIVE_CHARS = 12;
const MAX_RECAP_CHARS = 240;

const RECAPS = {
  before_drafting: (goal: string) =>
    `Just to recap before I draft the plan: ${goal}. I'll start proposing steps now — let me know if I got the framing wrong.`,
  before_testing: (goal: string) =>
    `Just to recap before you start testing: ${goal}. The plan on the right is what I'll execute when scheduled — test each step from the right pane.`,
};

/** Short words are left out of both texts, or a goal that is quoted word for word would not be found. */
const wordsOf = (text: string): string[] =>
  text
    .toLowerCase()
    .split(/\s+/)
    .filter((word) => word.length > 2);

/**
 * Looks for four successive longer words of the goal. "Find me a list of bids in Ohio." leaves
 * "find list bids ohio.", and a message that quotes it is reduced in the same way and matches.
 */
function mentionsObjective(content: string, objective: string): boolean {
  const said = wordsOf(content).join(' ');
  const words = wordsOf(objective);
  return words.some((_, at) => {
    const phrase = words.slice(at, at + MIN_OBJECTIVE_OVERLAP_WORDS);
    return phrase.length === MIN_OBJECTIVE_OVERLAP_WORDS && said.includes(phrase.join(' '));
  });
}

function truncateForRecap(objective: string): string {
  // Closing punctuation goes because the recap adds its own full stop. `Array.from` splits by code
  // point, so the cut at 240 cannot halve a surrogate pair.
  const characters = Array.from(objective.replaceAll(/\s+/g, ' ').replace(/[.!?]+$/, ''));
  return characters.slice(0, MAX_RECAP_CHARS).join('') + (characters.length > MAX_RECAP_CHARS ? '…' : '');
}

function runNarrator(sessionId: string, trigger: keyof typeof RECAPS): void {
  try {
    const { state, intent, chatSessionId } = getById(sessionId);
    const objective = intent.objective.trim();
    if (!OPEN_STATES.includes(state) || objective.length < MIN_OBJECTIVE_CHARS) return;
    // Takes the six newest rows, drops the user's and checks at most four of the rest, since a
    // goal in the user's own words is no recap.
    const wasRestated = getDb()
      .select({ role: chatMessages.role, content: chatMessages.content })
      .from(chatMessages)
      .where(eq(chatMessages.sessionId, chatSessionId))
      .orderBy(sql`rowid DESC`)
      .limit(RESTATE_LOOKBACK + 2)
      .all()
      .filter(({ role }) => role !== 'user')
      .slice(0, RESTATE_LOOKBACK)
      .some(({ content }) => mentionsObjective(content, objective));
    if (wasRestated) return;
    const content = RECAPS[trigger](truncateForRecap(objective));
    getDb()
      .insert(chatMessages)
      .values({ id: generateId(), sessionId: chatSessionId, role: 'system', content, createdAt: timestamp() })
      .run();
    log.debug({ sessionId, trigger }, 'goal-restate narrator inserted message');
  } catch (err) {
    log.warn({ err, sessionId }, 'goal-restate narrator failed (non-fatal)');
  }
}

/** Repeats the goal in the planner's chat at the two turning points, unless that has just been done. */
export const goalRestateNarrator = {
  maybeRestateAfterRequirements: (sessionId: string) => runNarrator(sessionId, 'before_drafting'),
  maybeRestateAfterReady: (sessionId: string) => runNarrator(sessionId, 'before_testing'),
};

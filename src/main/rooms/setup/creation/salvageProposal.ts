import { isRecord } from '#shared/isRecord.ts';
import { CHARTER_GUARDRAILS_MAX, REQUIREMENT_LIMITS } from '#shared/rooms/index.ts';

const HANDLE_CHARS = 24;

/** Shortens at the end of a sentence where that keeps at least half, else at the end of a word. */
export function clipText(text: string, max: number): string {
  const whole = text.trim();
  if (whole.length <= max) return whole;
  const cut = whole.slice(0, max);
  const sentenceEnd = Math.max(...['. ', '! ', '? ', '\n'].map((end) => cut.lastIndexOf(end)));
  if (sentenceEnd >= max / 2) return cut.slice(0, sentenceEnd + 1).trim();
  const lastBlank = cut.search(/\s+\S*$/);
  return (lastBlank > 0 ? cut.slice(0, lastBlank) : cut).trim();
}

/** Leaves what it cannot repair as it is, for the schema to refuse. */
type Repair = (value: unknown) => unknown;

const clipped =
  (max: number): Repair =>
  (value) =>
    typeof value === 'string' && value.length > max ? clipText(value, max) : value;

/** Half a rule may say the opposite of the whole, so whole lines go. Models also like to answer lines as a list. */
const wholeLines =
  (max: number): Repair =>
  (value) => {
    const text =
      Array.isArray(value) && value.every((line) => typeof line === 'string') ? value.join('\n') : value;
    if (typeof text !== 'string' || text.length <= max) return text;
    const lastBreak = text.lastIndexOf('\n', max);
    return lastBreak > 0 ? text.slice(0, lastBreak).trim() : clipText(text, max);
  };

const firstOf =
  (count: number, repair: Repair = (entry) => entry): Repair =>
  (value) =>
    Array.isArray(value) ? value.slice(0, count).map(repair) : value;

const fields =
  (repairs: Record<string, Repair>): Repair =>
  (value) => {
    if (!isRecord(value)) return value;
    const present = Object.entries(repairs).filter(([key]) => key in value);
    return { ...value, ...Object.fromEntries(present.map(([key, repair]) => [key, repair(value[key])])) };
  };

const handle: Repair = (value) => {
  if (typeof value !== 'string') return value;
  const bare = value.trim().replace(/^#/, '');
  if (bare.length <= HANDLE_CHARS) return value;
  return `#${bare.slice(0, HANDLE_CHARS).trim().toLowerCase().replace(/-+$/, '')}`;
};

const requirement = fields(
  Object.fromEntries(Object.entries(REQUIREMENT_LIMITS).map(([key, max]) => [key, clipped(max)])),
);

const proposal = fields({
  name: clipped(60),
  roomHandle: handle,
  description: clipped(200),
  goalText: clipped(300),
  guardrailsText: wholeLines(CHARTER_GUARDRAILS_MAX),
  crew: firstOf(
    3,
    fields({ name: clipped(40), role: clipped(80), goal: clipped(400), rationale: clipped(400) }),
  ),
  existingAgents: firstOf(3),
  responsibilities: firstOf(
    8,
    fields({
      title: clipped(100),
      purpose: clipped(600),
      accountableAgent: clipped(80),
      firstTask: clipped(600),
      cadence: fields({ description: clipped(200) }),
      requiredCapabilities: firstOf(10, requirement),
      sourceRequirements: firstOf(6, requirement),
      successEvidence: (value) => firstOf(6, clipped(240))(typeof value === 'string' ? [value] : value),
    }),
  ),
  criteriaGuideline: wholeLines(4000),
  firstWorkflowIntent: clipped(600),
});

/** A good draft is not thrown away for being too long. `repaired` names the top-level keys that changed. */
export function salvageProgramProposal(answer: unknown): { value: unknown; repaired: string[] } {
  const value = proposal(answer);
  if (!isRecord(answer) || !isRecord(value)) return { value, repaired: [] };
  const repaired = Object.keys(answer).filter(
    (key) => JSON.stringify(answer[key]) !== JSON.stringify(value[key]),
  );
  return { value, repaired };
}

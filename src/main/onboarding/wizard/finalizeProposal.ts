/*
 * Reads a model's reply as a proposal and completes it. tryParseProposal checks the text against
 * the schema and returns a result rather than throwing on bad JSON; finalizeProposal then supplies
 * a profile paragraph and, for a proposal with no kit, an agent and a playbook worked out from the
 * owner's role and priorities without another model call.
 */
import {
  ConciergeProposalSchema,
  findUseCase,
  priorityLabel,
  ROLE_DOES,
  ROLE_LABEL,
  type ConciergeInput,
  type ConciergeProposal,
} from '#shared/onboarding/index.ts';
import { isCustomPriority } from '#shared/priorities.ts';

const UNNAMED_PRIORITY = 'your top priority';

export function tryParseProposal(
  text: string,
): { ok: true; value: ConciergeProposal } | { ok: false; error: string } {
  const trimmed = text.trim();
  let json: unknown;
  try {
    // A reply wrapped whole in one fence is unwrapped; the greedy group runs to the last fence, so
    // fences inside a JSON string survive. Anything else is parsed as it stands.
    json = JSON.parse(/^```(?:json)?(.*)```$/is.exec(trimmed)?.[1] ?? trimmed);
  } catch (error) {
    return { ok: false, error: `Output was not valid JSON: ${(error as SyntaxError).message}` };
  }
  const parsed = ConciergeProposalSchema.safeParse(json);
  // What is installed and connected is never the model's to say.
  if (parsed.success)
    return { ok: true, value: { ...parsed.data, requiredConnections: [], suggestedPackIds: [] } };
  const issues = parsed.error.issues.map(({ path, message }) => `${path.join('.')} ${message}`);
  return { ok: false, error: `Output did not match ConciergeProposalSchema: ${issues.join('; ')}` };
}

/** Whatever the model left out, the owner gets a paragraph and a kit. */
export function finalizeProposal(proposal: ConciergeProposal, input: ConciergeInput): ConciergeProposal {
  const profileText = proposal.profileText?.trim() ? proposal.profileText : buildProfileDraft(input);
  return ensureKit({ ...proposal, profileText }, input);
}

const focusOf = ({ priorities = [] }: ConciergeInput) => priorities.slice(0, 3).map(priorityLabel);

function buildProfileDraft(input: ConciergeInput): string {
  const { role, contextInput } = input;
  // An unlisted role stands for itself, and an empty one leads to the neutral opening sentence.
  const who = role && [ROLE_LABEL.get(role) ?? role, ROLE_DOES.get(role)].filter(Boolean).join(', ');
  // An empty list formats to an empty string, which drops the focus sentence below.
  const focus = new Intl.ListFormat('en-US').format(focusOf(input)).toLowerCase();
  return [
    who
      ? `You're ${/^[aeiou]/i.test(who) ? 'an' : 'a'} ${who.toLowerCase()}.`
      : 'Here’s what Tavrin knows about you so far.',
    focus && `Right now you’re focused on ${focus}.`,
    contextInput?.trim(),
  ]
    .filter(Boolean)
    .join(' ');
}

function topLabel({ priorities = [] }: ConciergeInput): string {
  // A listed priority wins over a custom one ranked above it; a custom one counts only when
  // nothing else was chosen.
  const listed = priorities.find((id) => !isCustomPriority(id));
  if (listed) return findUseCase(listed)?.label ?? UNNAMED_PRIORITY;
  return priorityLabel(priorities[0] ?? '') || UNNAMED_PRIORITY;
}

function ensureKit(proposal: ConciergeProposal, input: ConciergeInput): ConciergeProposal {
  // One part is enough: a proposal with just an agent gets no playbook added.
  if (proposal.agent || proposal.playbook || proposal.suggestedPackIds.length > 0) return proposal;
  const role = ROLE_LABEL.get(input.role ?? '') ?? (input.role || 'Personal');
  const top = topLabel(input);
  const lower = top.toLowerCase();
  const instructions = `Help me with ${focusOf(input).join(', ') || top}. Start with ${lower}: gather what's relevant, summarize the key points, and surface anything that needs my attention.`;
  // The cuts, 80, 120, 500 and 4000, are the lengths that the system prompt states. A role such as
  // "Sales/Marketing" gives the name "Sales Assistant".
  return {
    ...proposal,
    agent: {
      name: `${role.split(/[ /]/)[0] || 'Personal'} Assistant`.slice(0, 80),
      role: `${role} assistant`.slice(0, 120),
      description: `Your day-to-day agent, focused on ${lower}.`.slice(0, 500),
      tools: [],
    },
    playbook: {
      name: top.slice(0, 80),
      description: `Get started with ${lower}.`.slice(0, 500),
      instructions: instructions.slice(0, 4000),
    },
  };
}

/*
 * Checks that a decision card agrees with itself, by looking its parts up in tables. The table of
 * targets supplies the resolver names and the table of sources supplies the card kinds; the tables
 * of lifecycles and of allowed resolvers are typed by these. `validateDecisionCardActions` puts
 * one card through all four tables, then asks `missingResolvers` what the card still lacks.
 * Whatever is wrong comes back as a list of issues in a fixed order, so one card can show several
 * at once, and an empty list means that nothing was found.
 */
import { textOf } from '../isRecord.ts';
import { tooManyActions, type CardIssue } from './actions.ts';

/** How an action of a decision card is carried out, and what it has to name for that. */
const REQUIRED_TARGETS = {
  'runs.approve': ['runId', 'stepId'],
  'runs.provideInput': ['runId', 'inputId'],
  'runs.advanceStep': ['runId', 'stepId'],
  'runs.retryStep': ['runId'],
  'runs.resume': ['runId'],
  'runs.startAgain': ['runId'],
  'chats.answer': ['sessionId', 'inputId'],
  'chats.open': ['sessionId'],
  'todos.complete': ['todoId'],
  'todos.run': ['todoId', 'title'],
  'commands.start': ['commandId', 'sourceId'],
  'rfp.setBidDecision': ['opportunityId'],
  'rfp.recordOutcome': ['opportunityId'],
  'rfp.acknowledgeAmendment': ['opportunityId'],
  'hooks.turnOn': ['hookId'],
  'hooks.settleMissed': ['until'],
  navigate: ['href'],
  'setup.skip': ['step'],
} as const;
/**
 * A `via` added to `DecisionResolver` needs a row in the table above too. Without one,
 * `hasNonEmptyTargets` answers false for it and no kind of card can list it as allowed.
 */
type ResolverType = keyof typeof REQUIRED_TARGETS;

/** What each kind of card may stand for. */
const EXPECTED_SOURCE = {
  approval: ['workflow_run'],
  question: ['workflow_run', 'chat', 'program', 'authoring'],
  todo: ['todo'],
  work_ready: ['todo'],
  blocked: ['todo'],
  setup: ['setup'],
  escalation: ['workflow_run'],
  run_failed: ['workflow_run'],
  work_held: ['workspace'],
  scan_result: ['program', 'workflow_run'],
  source_blocked: ['program', 'workspace'],
  source_degraded: ['program'],
  mail_sender: ['program'],
  rfp_bid_decision: ['rfp_opportunity'],
  rfp_deadline: ['rfp_opportunity'],
  rfp_outcome: ['rfp_opportunity'],
  rfp_amendment: ['rfp_opportunity'],
};
/**
 * A new row above adds a kind, and the tables typed by this union then fail to compile until they
 * have a row for it as well.
 */
export type DecisionCardKind = keyof typeof EXPECTED_SOURCE;

/**
 * The values are plain strings, so that any lifecycle a card carries can be looked up, also one
 * that no kind uses.
 */
const EXPECTED_LIFECYCLE: Record<DecisionCardKind, string[]> = {
  approval: ['awaiting_approval'],
  // Under review: a question that is answered on a screen of its own.
  question: ['awaiting_input', 'awaiting_step_advance', 'awaiting_review'],
  todo: ['manual_task'],
  work_ready: ['work_ready'],
  blocked: ['blocked'],
  setup: ['setup'],
  // Under review: what a run has held back for the owner's approval.
  escalation: ['blocked', 'awaiting_review'],
  run_failed: ['blocked'],
  work_held: ['blocked'],
  scan_result: ['awaiting_review'],
  source_blocked: ['blocked'],
  source_degraded: ['awaiting_review'],
  mail_sender: ['awaiting_review'],
  rfp_bid_decision: ['awaiting_review'],
  rfp_deadline: ['awaiting_review'],
  rfp_outcome: ['awaiting_review'],
  rfp_amendment: ['awaiting_review'],
};

/**
 * Every kind may link elsewhere with `navigate`, but such a link does not count as settling the
 * card: `missingResolvers` still asks for the resolver proper.
 */
const ALLOWED_RESOLVERS: Record<DecisionCardKind, ResolverType[]> = {
  approval: ['runs.approve', 'navigate'],
  question: ['runs.provideInput', 'runs.advanceStep', 'chats.answer', 'chats.open', 'navigate'],
  todo: ['todos.complete', 'todos.run', 'navigate'],
  work_ready: ['commands.start', 'navigate'],
  blocked: ['navigate'],
  setup: ['setup.skip', 'navigate'],
  escalation: ['runs.retryStep', 'navigate'],
  run_failed: ['hooks.turnOn', 'runs.resume', 'runs.startAgain', 'navigate'],
  work_held: ['hooks.settleMissed', 'navigate'],
  scan_result: ['navigate'],
  source_blocked: ['navigate'],
  source_degraded: ['navigate'],
  mail_sender: ['navigate'],
  rfp_bid_decision: ['rfp.setBidDecision', 'navigate'],
  rfp_deadline: ['rfp.setBidDecision', 'navigate'],
  rfp_outcome: ['rfp.recordOutcome', 'navigate'],
  rfp_amendment: ['rfp.acknowledgeAmendment', 'navigate'],
};

interface CheckedAction {
  id: string;
  tone: string;
  /**
   * Looser than `DecisionResolver`: a target may be absent or of the wrong type, so each one has
   * to pass `textOf` before it counts.
   */
  resolves: { via: string; [target: string]: unknown };
}

/**
 * Only what the checks read of a card, so a test or a caller can pass one without title, rank and
 * the rest.
 */
export interface CheckedDecisionCard {
  kind: DecisionCardKind;
  source: { type: string };
  lifecycle: string;
  programId?: string | null;
  actions: readonly CheckedAction[];
}

/**
 * False for a `via` that the table does not know, as well as for a missing or blank target. With
 * commandId 'draft' and sourceId ' ' the first target passes and the second fails the action.
 */
export function hasNonEmptyTargets({ resolves }: Pick<CheckedAction, 'resolves'>): boolean {
  const targets = Object.entries(REQUIRED_TARGETS).find(([via]) => via === resolves.via)?.[1];
  // Only targets in the table are looked at. An empty `answer` therefore passes, as the owner has
  // yet to type it.
  return targets?.every((target) => textOf(resolves[target])) ?? false;
}

/** The resolvers without which the owner could not settle the card. */
function missingResolvers({ kind, lifecycle, actions }: CheckedDecisionCard): string[] {
  // Without `approved` the name alone decides. With it the flag must match too: two approving
  // buttons still lack `runs.approve` with false.
  const lacks = (via: ResolverType, approved?: boolean) =>
    !actions.some(
      ({ resolves }) => resolves.via === via && (approved === undefined || resolves.approved === approved),
    );
  // The rules on kind and those on lifecycle apply independently, so a to-do that is awaiting
  // input can break one of each. A question may be answered through a run or a chat: either
  // resolver satisfies `awaiting_input`.
  return [
    kind === 'work_ready' && lacks('commands.start') && 'work_ready requires commands.start',
    kind === 'todo' && lacks('todos.complete') && 'manual todo requires todos.complete',
    kind === 'approval' &&
      (lacks('runs.approve', true) || lacks('runs.approve', false)) &&
      'approval requires approve and reject actions',
    lifecycle === 'awaiting_input' &&
      lacks('runs.provideInput') &&
      lacks('chats.answer') &&
      'awaiting_input requires runs.provideInput',
    lifecycle === 'awaiting_step_advance' &&
      lacks('runs.advanceStep') &&
      'awaiting_step_advance requires runs.advanceStep',
  ].filter((detail) => detail !== false);
}

/**
 * `getDecisionCommand` is asked only about actions that start a command. Issues come in the order
 * of the checks: the card as a whole, then action by action, then the resolvers it lacks.
 */
export function validateDecisionCardActions(
  card: CheckedDecisionCard,
  getDecisionCommand: (commandId: string) => { programId: string } | null | undefined,
): CardIssue[] {
  const { kind, source, lifecycle, programId, actions } = card;
  // Ends here, because a card without actions would also fail the rules on required resolvers. A
  // wrong source or lifecycle on such a card is not reported.
  if (actions.length === 0) return [{ code: 'missing_action', detail: 'card has no action' }];
  // `report` adds to the very array that `tooManyActions` returns, so that function must hand out
  // a new one for each call.
  const issues = tooManyActions(actions.length);
  const report = (code: string, detail: string) => issues.push({ code, detail });

  // Reported once per card, however many ids repeat: ids 'true' and 'true' make a set of 1 against
  // 2 actions.
  if (new Set(actions.map(({ id }) => id)).size < actions.length) {
    report('duplicate_action_id', 'action ids must be unique within a card');
  }
  // No primary action at all is allowed.
  if (actions.filter(({ tone }) => tone === 'primary').length > 1) {
    report('multiple_primary_actions', 'card has more than one primary action');
  }
  if (!EXPECTED_SOURCE[kind].includes(source.type))
    report('source_kind_mismatch', `${kind} cannot project from ${source.type}`);
  if (!EXPECTED_LIFECYCLE[kind].includes(lifecycle))
    report('lifecycle_kind_mismatch', `${kind} cannot use lifecycle ${lifecycle}`);

  // One action can add several issues, since a resolver that is not allowed still has its targets
  // and its command checked.
  for (const action of actions) {
    const { via } = action.resolves;
    if (!ALLOWED_RESOLVERS[kind].some((allowed) => allowed === via))
      report('resolver_not_allowed', `${via} is not allowed for ${kind}`);
    if (!hasNonEmptyTargets(action)) report('empty_target', `${action.id} has an empty resolver target`);
    if (via !== 'commands.start') continue;
    const commandId = textOf(action.resolves.commandId) ?? '';
    const command = getDecisionCommand(commandId);
    // Strict comparison: a card without a program does not match a command that belongs to one.
    if (!command) report('unknown_command', `${commandId} is not registered exactly once`);
    else if (command.programId !== programId) {
      report(
        'command_program_mismatch',
        `${commandId} belongs to ${command.programId}, not ${programId ?? 'no program'}`,
      );
    }
  }
  for (const detail of missingResolvers(card)) report('missing_required_resolver', detail);
  return issues;
}

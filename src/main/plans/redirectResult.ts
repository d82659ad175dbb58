import type { playbooks } from '#main/db/index.ts';
import { isRecord } from '#shared/isRecord.ts';
import type { OutputDestination } from '#shared/schemas/sessionRequirements.ts';
import { needsApproval } from './binding/delivery.ts';
import { isRecipientField } from './rules/fieldRules.ts';

type Playbook = typeof playbooks.$inferSelect;

/** All that a run's agent reads of its playbook. */
const TOLD = [
  'planData',
  'steps',
  'description',
  'instructions',
  'inputs',
  'guardrails',
  'successCriteria',
  'finalOutput',
] as const;
/** From these a plan is compiled anew. */
const SNAPSHOTS = ['semanticPlanSnapshotJson', 'requirementsSnapshotJson'] as const;
type Told = Pick<Playbook, (typeof TOLD)[number]>;
type Redirected = Told & Pick<Playbook, (typeof SNAPSHOTS)[number]>;
type Approvals = Pick<Playbook, 'taskConfig'>;

/** What these steps name is the recipient. Any other may name whose mails it reads. */
const DELIVERING: ReadonlySet<unknown> = new Set(['draft', 'create', 'send', 'approve']);
const plain = (name: string): string => name.trim().toLowerCase().replace(/^#/, '');

const isMessage = ({ kind }: OutputDestination): boolean =>
  kind === 'email_recipient' || kind === 'slack_channel';

/** The recipient in a sentence. A channel's name may be a plain word as well. */
function patternOf(kind: OutputDestination['kind'], name: string): RegExp {
  const text = RegExp.escape(plain(name));
  if (kind === 'email_recipient') return new RegExp(`(?<![\\w.%+'-])${text}(?![\\w-]|\\.\\w)`, 'gi');
  const asChannel = `#${text}(?![\\w-])|\\b${text}(?= channel\\b)|(?<=\\bto )${text}(?=[.,;:)]|$)`;
  return new RegExp(`${asChannel}|(?<=["'“‘\`])${text}(?=["'”’\`])`, 'gi');
}

function replaceIn(
  value: unknown,
  kind: OutputDestination['kind'],
  old: string,
  wanted: string,
  field = '',
): unknown {
  if (typeof value === 'string') {
    const isName = isRecipientField(field) && plain(value) === plain(old);
    return isName ? wanted : value.replace(patternOf(kind, old), () => wanted);
  }
  if (Array.isArray(value)) return value.map((item) => replaceIn(item, kind, old, wanted, field));
  if (!isRecord(value)) return value;
  return Object.fromEntries(
    Object.entries(value).map(([name, part]) => [name, replaceIn(part, kind, old, wanted, name)]),
  );
}

const names = (value: unknown, kind: OutputDestination['kind'], name: string): boolean =>
  JSON.stringify(replaceIn(value, kind, name, '\0')) !== JSON.stringify(value);

type Step = Record<string, unknown>;

const recipientsOf = ({ staticInputs }: Step): string[] =>
  Object.entries(isRecord(staticInputs) ? staticInputs : {}).flatMap(([field, value]) =>
    isRecipientField(field) && typeof value === 'string' ? value : [],
  );

const pick = (playbook: Redirected, columns: readonly (keyof Redirected)[]): Redirected =>
  Object.fromEntries(columns.map((column) => [column, playbook[column]])) as Redirected;

const stepsOf = ({ planData }: Pick<Playbook, 'planData'>): Step[] =>
  Array.isArray(planData?.steps) ? planData.steps.filter(isRecord) : [];

const sendsOf = (playbook: Pick<Playbook, 'planData'>): Step[] =>
  stepsOf(playbook).filter(({ actionType }) => actionType === 'send');

const readersOf = (playbook: Pick<Playbook, 'planData'>): Step[] =>
  stepsOf(playbook).filter(({ actionType }) => !DELIVERING.has(actionType));

const uses = (steps: readonly Step[], input: string): boolean =>
  new RegExp(`inputs\\.${RegExp.escape(input)}(?![\\w-])`).test(JSON.stringify(steps));

/** Stood for a recipient in plans that were written before anybody had named one. */
const CONFIGURED_RECIPIENT = 'the configured recipient';

const INPUT = /\{\{\s*inputs\.([^{}]+?)\s*\}\}/g;

/** A step with the values that the playbook itself gives to its inputs. */
const withValues = (step: Step, { inputs }: Redirected): Step =>
  JSON.parse(
    JSON.stringify(step).replace(INPUT, (written, name) => {
      const value = inputs?.find((param) => param.name === name && param.kind === 'constant')?.value;
      return value === undefined ? written : JSON.stringify(String(value)).slice(1, -1);
    }),
  ) as Step;

/** The input to which a plan leaves whom all its messages go to. One that also says what to read is none. */
export function recipientInput(playbook: Pick<Playbook, 'planData'>): string | undefined {
  const [recipient = '', ...others] = new Set(sendsOf(playbook).flatMap(recipientsOf));
  const [[, input] = []] = recipient.matchAll(INPUT);
  return others.length > 0 || !input || uses(readersOf(playbook), input) ? undefined : input;
}

/** For a plan that was written before anybody had named a recipient: its messages leave that to an input, or open. */
function fillIn(columns: Redirected, wanted: string): Redirected {
  const [recipient = '', ...others] = new Set(sendsOf(columns).flatMap(recipientsOf));
  if (others.length > 0) return columns;
  if (recipient.search(INPUT) >= 0) {
    const input = recipientInput(columns);
    if (!input) return columns;
    const inputs = columns.inputs?.map((param) => {
      if (param.name !== input) return param;
      const { defaultValue: _replaced, ...rest } = param;
      return { ...rest, kind: 'constant' as const, value: wanted, origin: 'answered' as const };
    });
    return { ...columns, inputs: inputs ?? null };
  }
  if (recipient && recipient !== CONFIGURED_RECIPIENT) return columns;
  const filled = replaceIn(columns, 'email_recipient', CONFIGURED_RECIPIENT, wanted) as Redirected;
  const steps = stepsOf(filled).map((step) =>
    step.actionType === 'send' && isRecord(step.staticInputs)
      ? { ...step, staticInputs: { ...step.staticInputs, to: wanted } }
      : step,
  );
  return { ...filled, planData: { ...filled.planData, steps } };
}

/**
 * The columns in which a playbook names whom its result goes to, for another recipient. Undefined where it would go on
 * to name the old one, or to write to somebody else: then only a new plan helps.
 */
export function redirectResult(
  playbook: Redirected & Approvals,
  from: OutputDestination,
  to: OutputDestination,
  selfAddresses: readonly string[],
): Partial<Redirected & Approvals> | undefined {
  const before = isMessage(from) ? (from.target?.trim() ?? '') : '';
  const wanted = isMessage(to) ? (to.target?.trim() ?? '') : '';
  const isSame = from.kind === to.kind && before === wanted;
  if (isSame || (!isMessage(from) && !isMessage(to))) return {};
  const isInput =
    before.includes('{{') || playbook.inputs?.some(({ id, name }) => before === name || before === id);
  const old = isInput ? '' : before;
  const readers = readersOf(playbook);
  const read = playbook.inputs?.filter(({ name }) => uses(readers, name));
  const mayReplace = wanted && from.kind === to.kind && stepsOf(playbook).length > 0;
  const isReplaced = mayReplace && !(old && names([readers, read], from.kind, old));
  const columns = pick(playbook, [...TOLD, ...SNAPSHOTS]);
  const filled = () =>
    old ? (replaceIn(columns, from.kind, old, wanted) as Redirected) : fillIn(columns, wanted);
  const changed = isReplaced ? filled() : columns;

  const stays = new Set(wanted.split(/[,;]/).map(plain));
  const gone = old.split(/[,;]/).filter((name) => name.trim() && !stays.has(plain(name)));
  if (gone.some((name) => names(pick(changed, TOLD), from.kind, name))) return undefined;
  const sends = sendsOf(changed).map((step) => withValues(step, changed));
  const redirected = sends.filter((step) => wanted && names(step, to.kind, wanted));
  if (sends.length > 0 && redirected.length === 0) return undefined;
  // What was allowed was allowed for messages to the old one.
  const taskConfig = playbook.taskConfig && {
    ...playbook.taskConfig,
    autoApprovedToolNames: undefined,
    allowedMessages: undefined,
  };
  if (!isReplaced) return { taskConfig };
  // A channel may stand there by its id too.
  if (redirected.some((step) => recipientsOf(step).some((name) => plain(name) !== plain(wanted))))
    return undefined;
  return {
    ...(needsApproval(wanted, selfAddresses) ? withApproval(changed, redirected) : changed),
    taskConfig,
  };
}

/** The plan may have gone without, for a mail to the owner. */
function withApproval({ planData, steps, ...rest }: Redirected, sends: readonly Record<string, unknown>[]) {
  const ids = new Set(sends.map(({ id }) => id));
  return {
    ...rest,
    planData: {
      ...planData,
      steps: stepsOf({ planData }).map((step) =>
        ids.has(step.id) ? { ...step, approvalRequired: true } : step,
      ),
    },
    steps:
      steps?.map((step) =>
        ids.has(step.id) ? { ...step, autoApprove: false, approvalMode: 'before' as const } : step,
      ) ?? null,
  };
}

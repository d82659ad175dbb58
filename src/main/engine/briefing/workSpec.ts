import { randomUUID } from 'node:crypto';
import { timestamp } from '#main/db/index.ts';
import type { PlaybookFinalOutput } from '#shared/schemas/playbookOutput.ts';
import { normalizeCriterion, type SuccessCriterion } from '#shared/schemas/successCriterion.ts';
import type { WorkSpec } from '#shared/schemas/workSpec.ts';
import { groundEntities } from './grounding.ts';

const WES_VERSION = '0.1';
const MAX_ENTITIES = 20;
/** Where playbooks land whose owner has chosen no category. */
const PLAIN_CATEGORY = 'Operations';
const STOP_WORDS = new Set(
  'The An You We They It This That For From To In On At With And Or But If When Then Step Steps'.split(' '),
);

/** What a work spec is read from. */
export interface SpecifiedPlaybook {
  workspaceId: string;
  name?: string | null | undefined;
  description?: string | null | undefined;
  instructions?: string | null | undefined;
  category?: string | null | undefined;
  successCriteria?: readonly SuccessCriterion[] | null | undefined;
  guardrails?: readonly string[] | null | undefined;
  finalOutput?: PlaybookFinalOutput | null | undefined;
  requireApprovals?: readonly string[] | null | undefined;
  forbiddenTools?: readonly string[] | null | undefined;
  approvalPolicy?: string | null | undefined;
  /** Its plan has a message to send, whatever else must not be sent. */
  sends?: boolean | undefined;
}

type IntentCapture = Partial<Pick<WorkSpec['intent'], 'source' | 'sessionId' | 'runId'>>;

/** What the owner wants of a run, without a model's help. */
export function extractWorkSpec({
  playbook,
  runInputs = {},
  intentCapture,
}: {
  playbook: SpecifiedPlaybook;
  runInputs?: Record<string, unknown>;
  intentCapture?: IntentCapture;
}): WorkSpec {
  const { workspaceId, successCriteria, guardrails, finalOutput } = playbook;
  const intent = extractIntent(playbook, intentCapture);
  const { description, ...output } = finalOutput ?? {};
  return {
    wesVersion: WES_VERSION,
    id: randomUUID(),
    createdAt: intent.capturedAt,
    intent,
    // A guardrail is a sentence to keep to, not a text that the answer must hold: it never blocks.
    successCriteria: successCriteria?.length
      ? successCriteria.map((criterion) => normalizeCriterion(criterion))
      : (guardrails ?? []).map((pattern) => ({ pattern, blocking: false })),
    context: { entities: groundEntities({ workspaceId, entities: detectEntities(intent.raw) }), runInputs },
    constraints: extractConstraints(playbook),
    ...(finalOutput && { outputContract: { ...output, ...(description && { description }) } }),
  };
}

function extractIntent(
  { instructions, name, description, category }: SpecifiedPlaybook,
  { source = 'playbook', sessionId, runId }: IntentCapture = {},
): WorkSpec['intent'] {
  const raw = instructions?.trim() ?? '';
  return {
    wesVersion: WES_VERSION,
    raw,
    capturedAt: timestamp(),
    source,
    ...(sessionId && { sessionId }),
    ...(runId && { runId }),
    objective: firstSentence(raw) || name?.trim() || description?.trim() || '',
    ...(category && category !== PLAIN_CATEGORY && { domainHint: category }),
  };
}

export function firstSentence(raw: string): string {
  const end = raw.search(/[.!?](?=\s|$)|^[^\S\n]*\d+\.\s/m);
  if (end > 0) return raw.slice(0, end).trim();
  return raw.split('\n', 1)[0]?.trim() || raw.trim();
}

/** Runs of up to three capitalised words, each once. */
export function detectEntities(text: string): { name: string }[] {
  const candidates = new Set(text.match(/\b[A-Z][A-Za-z0-9]+(?:\s+[A-Z][A-Za-z0-9]+){0,2}\b/g));
  return [...candidates.difference(STOP_WORDS)].slice(0, MAX_ENTITIES).map((name) => ({ name }));
}

export function extractConstraints(playbook: SpecifiedPlaybook): WorkSpec['constraints'] {
  const requireHumanApproval = [...(playbook.requireApprovals ?? [])];
  const forbid = [...(playbook.forbiddenTools ?? [])];
  const isUnattended = playbook.approvalPolicy === 'unattended';
  if (requireHumanApproval.length > 0 || forbid.length > 0) {
    return {
      allowExternalSend: isUnattended || !requireHumanApproval.includes('send'),
      allowDestructive: !requireHumanApproval.includes('delete'),
      requireHumanApproval,
      forbid,
    };
  }
  return {
    allowExternalSend: isUnattended || playbook.sends === true || inferAllowExternalSend(playbook),
    allowDestructive: inferAllowDestructive(playbook),
    requireHumanApproval,
    forbid: [...new Set(playbook.guardrails?.flatMap(toolsForbiddenBy))],
  };
}

function toolsForbiddenBy(guardrail: string): string[] {
  const [, list = ''] = /forbidden\s+tools?\s*:([^.]*)/i.exec(guardrail) ?? [];
  const [, single = ''] = /\bnever\s+(?:call|use|invoke)\s+(\w+)/i.exec(guardrail) ?? [];
  return [...list.split(/[,;]/), single].map((name) => name.trim()).filter(Boolean);
}

// The agent reads "not allowed" as a ban on all of it, which would undo a playbook whose job it is. So only a
// guardrail without a condition counts: "Never send emails", but not "Never send emails to competitors".
const READ_ONLY = /^\s*read[- ]only\b/i;
const NO_SENDING =
  /^\s*drafts? only\b|\b(?:never|do not|don['’]t)\s+send(?:\s+(?:any|external|e-?mails?|messages?|anything|or))*\s*(?:[.!;]|$)/i;
const NO_DELETING =
  /\b(?:never|do not|don['’]t)\s+(?:delete|remove)(?:\s+(?:any|anything|data|files?|records?|or))*\s*(?:[.!;]|$)/i;

const isBanned = ({ guardrails }: SpecifiedPlaybook, ban: RegExp): boolean =>
  (guardrails ?? []).some((guardrail) => ban.test(guardrail) || READ_ONLY.test(guardrail));
const inferAllowExternalSend = (playbook: SpecifiedPlaybook) => !isBanned(playbook, NO_SENDING);
const inferAllowDestructive = (playbook: SpecifiedPlaybook) => !isBanned(playbook, NO_DELETING);

/** What a task is drafted from. It is kept with the task, since a retry or a revision comes in another mail. */
import { z } from 'zod';
import type { OpportunitySnapshot } from '#shared/rfp/index.ts';
import { loadOutputs } from '../../proposals/stageResults.ts';
import { coordinatorMaterials } from '../inbound/materials.ts';
import type { ProposalTask, ReceivedMail } from '../pilotRows.ts';

const INSTRUCTION_CHARS = 200;
/** Inline text takes the place of the notice, which a few sentences of wishes must not do. */
const PASTED_NOTICE_CHARS = 1500;

const TaskSourcesSchema = z.object({
  solicitation: z.string().default(''),
  /** Of a solicitation that an earlier run has read. */
  limitations: z.array(z.string()).default([]),
  earlierDraft: z.string().default(''),
  /** What the orders for it say of the company, in their writers' own words. */
  stated: z.string().default(''),
});
type TaskSources = z.infer<typeof TaskSourcesSchema>;

export const sourcesOf = ({ sourceEvidence }: ProposalTask): TaskSources =>
  TaskSourcesSchema.parse(sourceEvidence ?? {});

/** A long text is taken for the notice: nothing in it is the company's word. */
function readOrder(message: ReceivedMail | undefined, hasNotice: boolean) {
  if (!message) return { notice: '', stated: '' };
  const words = message.body.trim();
  const { items } = coordinatorMaterials(message.materialsJson);
  const isSource = words.length > (hasNotice && items.length === 0 ? PASTED_NOTICE_CHARS : INSTRUCTION_CHARS);
  const notice = [...(isSource ? [words] : []), ...items.map(({ label, text }) => `${label}:\n${text}`)];
  return { notice: notice.join('\n\n'), stated: isSource ? '' : words };
}

/** With the solicitation as the task's run has found it, or was given it in answer to its question. */
export function carriedSources(task: ProposalTask): TaskSources {
  const sources = sourcesOf(task);
  const read = task.workflowRunId && loadOutputs(task.workflowRunId).get('prepare_sources')?.evidence;
  if (!read) return sources;
  const limitations = [...new Set([...sources.limitations, ...read.limitations])];
  return { ...sources, solicitation: read.sourceText, limitations };
}

export function sourcesFor(
  message: ReceivedMail | undefined,
  snapshot: OpportunitySnapshot,
  revised?: ProposalTask,
): TaskSources {
  const earlier = revised ? carriedSources(revised) : TaskSourcesSchema.parse({});
  // A task that has asked for the notice could not read it at its address.
  const isReadable = Boolean(snapshot.url) && revised?.state !== 'awaiting_reply';
  const { notice, stated } = readOrder(message, isReadable || earlier.solicitation !== '');
  return {
    solicitation: [earlier.solicitation, notice].filter(Boolean).join('\n\n'),
    limitations: earlier.limitations,
    stated: [earlier.stated, stated].filter(Boolean).join('\n\n'),
    earlierDraft: (revised?.state === 'ready' && revised.content) || earlier.earlierDraft,
  };
}

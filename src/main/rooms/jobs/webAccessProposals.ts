/*
 * Keeps agents' requests for web access as one JSON list per program in the workspace settings,
 * and picks the next one that awaits an answer. A stored request carries a job's id but neither
 * its title nor its tools. The pick therefore joins the open requests to the job rows and to the
 * tools named in their playbooks' plans, so a request whose job has since changed or gone is
 * passed over.
 */
import { and, eq, sql } from 'drizzle-orm';
import { z } from 'zod';
import {
  getDb,
  getSetting,
  playbooks,
  programRoomResponsibilities as jobs,
  upsertSetting,
} from '#main/db/index.ts';

export interface RoomWorkflow {
  responsibilityId: string;
  title: string;
  /** "stewardship" is the health check of the room itself. */
  kind: 'stewardship' | 'operational';
  status: string;
  playbookId: string | null;
  /** The names of the tools of its compiled playbook. */
  tools: string[];
}

/** An agent's plea to let one job of its room read the web. One that is granted is not kept. */
const webAccessProposalSchema = z.object({
  responsibilityId: z.string(),
  reason: z.string(),
  proposedAt: z.string(),
  status: z.enum(['open', 'declined']),
  runId: z.string().nullable(),
  decidedAt: z.string().optional(),
});
export type WebAccessProposal = z.infer<typeof webAccessProposalSchema>;

/**
 * Reads two fields of a step and lets the rest of the plan vary, since zod drops keys it does not
 * know.
 */
const planToolsSchema = z.object({
  steps: z.array(z.object({ toolName: z.string().nullish(), allowedTools: z.array(z.string()).nullish() })),
});

const webAccessProposalsKey = (programId: string): string => `program.webAccessProposals.${programId}`;

export function listWebAccessProposals(workspaceId: string, programId: string): WebAccessProposal[] {
  const stored = getSetting(workspaceId, webAccessProposalsKey(programId)) ?? '[]';
  try {
    return z.array(webAccessProposalSchema).parse(JSON.parse(stored));
  } catch {
    // Broken JSON, or a single entry that fails the schema, gives an empty list, as the array
    // parses whole or not at all.
    return [];
  }
}

/**
 * Replaces the whole list, so a caller that changes one proposal must pass the others back too.
 */
export const saveWebAccessProposals = (
  workspaceId: string,
  programId: string,
  proposals: WebAccessProposal[],
): void => upsertSetting(workspaceId, webAccessProposalsKey(programId), JSON.stringify(proposals));

function compiledWorkflowTools(plan: unknown): string[] {
  // A null plan, as from a job without a playbook, fails the parse and yields no tools. A step
  // with toolName web_search and allowedTools web_search and fetch_web yields fetch_web,
  // web_search: merged, without repeats, sorted.
  const steps = planToolsSchema.safeParse(plan).data?.steps ?? [];
  return [
    ...new Set(steps.flatMap(({ toolName, allowedTools }) => [toolName ?? [], allowedTools ?? []].flat())),
  ].toSorted();
}

/** The room's jobs, with the tools that their plans give them. */
export const listRoomWorkflows = (workspaceId: string, programId: string): RoomWorkflow[] =>
  getDb()
    .select({
      responsibilityId: jobs.id,
      title: jobs.title,
      kind: jobs.kind,
      status: jobs.status,
      playbookId: jobs.playbookId,
      plan: playbooks.planData,
    })
    .from(jobs)
    .leftJoin(playbooks, eq(playbooks.id, jobs.playbookId))
    .where(and(eq(jobs.workspaceId, workspaceId), eq(jobs.programId, programId)))
    .orderBy(sql`${jobs}.rowid`)
    .all()
    .map(({ plan, ...workflow }) => ({ ...workflow, tools: compiledWorkflowTools(plan) }));

export const hasWebAccess = ({ tools }: Pick<RoomWorkflow, 'tools'>): boolean =>
  tools.includes('web_search') && tools.includes('fetch_web');

/** The first that still needs an answer. */
export function nextOpenWebAccessProposal(
  workspaceId: string,
  programId: string,
): (WebAccessProposal & { title: string }) | null {
  const open = listWebAccessProposals(workspaceId, programId).filter(({ status }) => status === 'open');
  const workflows = open.length > 0 ? listRoomWorkflows(workspaceId, programId) : [];
  for (const proposal of open) {
    const workflow = workflows.find(({ responsibilityId }) => responsibilityId === proposal.responsibilityId);
    // Skips a deleted job, a stewardship job and one whose plan has gained both tools; the
    // proposal itself stays stored as open.
    if (workflow?.kind === 'operational' && !hasWebAccess(workflow))
      return { ...proposal, title: workflow.title };
  }
  return null;
}

/*
 * Works out which advice applies to a workspace at the moment of the call, and sorts it by
 * priority, lowest number first. Each rule looks at current data and answers a line or nothing;
 * firing drops the empty answers and adds the kind. Tips also come from missingKnowledge, which
 * compares the workspace's own documents with the topics a business should have covered. A caller
 * that names one kind spares the queries of the other. Nothing is stored here, and dismissed lines
 * are still in the result, so callers that care must filter by id.
 */
import { and, desc, eq, gte, isNotNull, isNull, notInArray, type SQL } from 'drizzle-orm';
import {
  getDb,
  getSetting,
  guidelines,
  knowledgeDocs,
  knowledgeVaults,
  playbooks,
  workflowRuns,
} from '#main/db/index.ts';
import { knowledgeDocText } from '#main/knowledge/index.ts';
import { hasRow } from '#main/lib/index.ts';
import { canReachModels, withinBudget } from '#main/models/index.ts';
import type { AdviceLine } from '#shared/homepage.ts';
import { KNOWLEDGE_FOLDERS } from '#shared/knowledge/index.ts';
import { isSystemAgentId } from '#shared/schemas/systemAgents.ts';
import { PRODUCT_MAP_DOC_ID, WORKSPACE_CHARTER_DOC_ID } from '#shared/seededDocuments.ts';
import {
  countCompletedRuns,
  HABIT_RUNS,
  listAgentIds,
  hasSchedule,
  isListedIn,
  listOwnConnections,
} from '../workspaceDigest.ts';
import { detectKnowledgeAssets } from './knowledgeAssets.ts';

/** Of the other documents only the titles are looked at. */
const DOCS_READ = 30;
/**
 * An agent whose id begins like this does not count as one the owner made. The create-agent tip
 * needs every id to be of this sort or a system agent's, so a single other id silences it, while
 * an empty list of agents lets it through.
 */
const STARTER_AGENT_PREFIX = 'starter-';

/** Says its line while it applies. A dismissal goes by the id, so an id never changes. */
type Rule = (workspaceId: string) => Omit<AdviceLine, 'kind'> | false | undefined;

/**
 * Active playbooks that meet all the extra conditions, the most used first. Callers take the first
 * that suits them, so this order decides which playbook a line names; the name settles ties, which
 * keeps that choice the same from one call to the next.
 */
const playbooksByUse = (workspaceId: string, ...conditions: SQL[]) =>
  getDb()
    .select({ id: playbooks.id, name: playbooks.name, trigger: playbooks.trigger })
    .from(playbooks)
    .where(and(...isListedIn(workspaceId), eq(playbooks.status, 'active'), ...conditions))
    .orderBy(desc(playbooks.usageCount), playbooks.name)
    .all();

/** What came with the application says nothing about the business. */
const isOwnDoc = (workspaceId: string): SQL[] => [
  eq(knowledgeDocs.workspaceId, workspaceId),
  notInArray(knowledgeDocs.id, [PRODUCT_MAP_DOC_ID, WORKSPACE_CHARTER_DOC_ID]),
];

/**
 * The id is encoded so that it stays one segment of the path: "a/b" becomes /playbooks/a%2Fb.
 */
const pathOf = (playbook: { id: string }): string => `/playbooks/${encodeURIComponent(playbook.id)}`;

/** Up to priority 2, Home puts a blocker before everything else. */
const BLOCKERS: readonly Rule[] = [
  () =>
    !canReachModels() && {
      id: 'add-model-key',
      headline: 'Add a model key',
      body: 'Your agents need the key of a model provider before they can do any work.',
      actionLabel: 'Add a key',
      href: '/settings?section=credentials',
      icon: 'KeyRound',
      priority: 0,
    },
  (workspaceId) =>
    !withinBudget(workspaceId) && {
      id: 'budget-spent',
      headline: "This month's budget is used up",
      body: 'Raise it to let your agents go on before the month ends.',
      actionLabel: 'Review the budget',
      href: '/settings?section=cost_usage&focus=budget',
      icon: 'AlertCircle',
      priority: 1,
    },
  (workspaceId) =>
    !hasRow(workflowRuns, eq(workflowRuns.workspaceId, workspaceId)) && {
      id: 'first-run',
      headline: 'Hand over your first job',
      body: 'Pick one chore that comes back every week and let an agent do it once.',
      actionLabel: 'Choose a playbook',
      href: '/playbooks',
      icon: 'Play',
      priority: 2,
    },
  () => {
    // Names only the first connection that needs a new sign-in. Once that one is settled, the next
    // call names another, under the same id, since the id does not depend on the connection. When
    // none is found, undefined passes through the && and firing drops it.
    const signedOut = listOwnConnections().find(({ status }) => status === 'needs_reauth');
    return (
      signedOut && {
        id: 'reconnect',
        headline: `Sign in to ${signedOut.name} again`,
        body: 'Work that needs it cannot be done until you do.',
        actionLabel: 'Reconnect',
        href: '/settings?section=connections',
        icon: 'Plug',
        priority: 3,
      }
    );
  },
  (workspaceId) => {
    // The most used of the paused playbooks, or undefined when there is none. Its id becomes part
    // of the line's id, so a dismissal holds for this playbook and not for another that comes
    // first later.
    const [paused] = playbooksByUse(workspaceId, isNotNull(playbooks.recurrencePausedAt));
    return (
      paused && {
        id: `schedule-paused:${paused.id}`,
        headline: `“${paused.name}” has stopped running`,
        body: 'It failed several times in a row, so its schedule is paused.',
        actionLabel: 'See what went wrong',
        href: pathOf(paused),
        icon: 'AlertCircle',
        priority: 4,
      }
    );
  },
];

/** What follows from the owner's own work comes before what is true of any workspace. */
const TIPS: readonly Rule[] = [
  (workspaceId) => {
    // The query settles use and program, and the trigger is checked afterwards on the rows. A
    // playbook without a trigger counts as manual. If one with a schedule was used 9 times and a
    // manual one 6 times, both at or above HABIT_RUNS, the manual one is named. The limit itself
    // is enough: a count equal to HABIT_RUNS qualifies.
    const habit = playbooksByUse(
      workspaceId,
      gte(playbooks.usageCount, HABIT_RUNS),
      isNull(playbooks.programId),
    ).find(({ trigger }) => (trigger?.type ?? 'manual') === 'manual');
    // Once the playbook has a trigger of another type, the search above passes it over and this
    // line goes by itself, without a dismissal. Priority 10 puts it ahead of all other tips.
    return (
      habit && {
        id: `schedule-playbook:${habit.id}`,
        headline: `Put “${habit.name}” on a schedule`,
        body: 'You keep starting it yourself, and it can run without you.',
        actionLabel: 'Set a schedule',
        href: pathOf(habit),
        icon: 'Clock',
        priority: 10,
      }
    );
  },
  (workspaceId) =>
    hasSchedule(workspaceId) &&
    getSetting(workspaceId, 'monthly_budget_usd') === null && {
      id: 'set-budget',
      headline: 'Set a monthly budget',
      body: 'Work now runs while you are away, and a budget caps what it can cost.',
      actionLabel: 'Set a budget',
      href: '/settings?section=cost_usage&focus=budget',
      icon: 'Clock',
      priority: 11,
    },
  () =>
    listOwnConnections().length === 0 && {
      id: 'connect-tools',
      headline: 'Connect your mail or your books',
      body: 'Agents do the most for you when they can see the tools you already use.',
      actionLabel: 'Connect a tool',
      href: '/settings?section=connections',
      icon: 'Plug',
      priority: 12,
    },
  (workspaceId) =>
    countCompletedRuns(workspaceId) > 0 &&
    !hasRow(
      knowledgeDocs,
      ...isOwnDoc(workspaceId),
      eq(knowledgeDocs.folder, KNOWLEDGE_FOLDERS.guidelines),
    ) &&
    !hasRow(guidelines, eq(guidelines.workspaceId, workspaceId)) && {
      id: 'add-guideline',
      headline: 'Say it once, as a guideline',
      body: 'Write down what you keep correcting, and your agents will follow it.',
      actionLabel: 'Add a guideline',
      href: '/knowledge',
      icon: 'ListChecks',
      priority: 20,
    },
  (workspaceId) =>
    countCompletedRuns(workspaceId) >= HABIT_RUNS &&
    listAgentIds(workspaceId).every((id) => isSystemAgentId(id) || id.startsWith(STARTER_AGENT_PREFIX)) && {
      id: 'create-agent',
      headline: 'Give a job its own agent',
      body: 'An agent with one role keeps its own instructions, tools and limits.',
      actionLabel: 'Create an agent',
      href: '/agents?new=true',
      icon: 'Users',
      priority: 21,
    },
  (workspaceId) =>
    hasRow(knowledgeDocs, ...isOwnDoc(workspaceId)) &&
    !hasRow(knowledgeVaults, eq(knowledgeVaults.workspaceId, workspaceId)) && {
      id: 'connect-folder',
      headline: 'Connect a folder of notes',
      body: 'Tavrin reads the notes you already keep and follows their changes.',
      actionLabel: 'Connect a folder',
      href: '/knowledge',
      icon: 'FileText',
      priority: 22,
    },
];

/** A line for each thing about the business that no document covers, so that each can be dismissed alone. */
function missingKnowledge(workspaceId: string): AdviceLine[] {
  const { id, title, updatedAt, usageCount } = knowledgeDocs;
  // The order matters beyond sorting, because place decides whose text is read: the most used
  // documents first, and among equals the latest updated. Places 0 to 29 get their content, and
  // place 30 onwards only an empty string, so a topic that appears just in the body of such a
  // document can still be reported as missing. All rows are loaded, but knowledgeDocText runs at
  // most 30 times.
  const docs = getDb()
    .select({ id, title, updatedAt })
    .from(knowledgeDocs)
    .where(and(...isOwnDoc(workspaceId)))
    .orderBy(desc(usageCount), desc(updatedAt))
    .all()
    .map((doc, place) => ({ title: doc.title, content: place < DOCS_READ ? knowledgeDocText(doc) : '' }));
  // Only the first gap ranks high: it gets 13, right after the tip to connect tools at 12 and
  // before the general ones from 20 to 22. The others get 31, 32 and so on, behind every fixed
  // tip, so that a new workspace is not flooded with knowledge lines. When the first gap is
  // filled, the second moves from 31 to 13 but keeps its id, and with it any dismissal. The kind
  // is set here because these lines do not pass through firing.
  return detectKnowledgeAssets(docs).missingAssets.map((asset, place) => ({
    id: `add-knowledge:${asset.id}`,
    kind: 'education',
    headline: `Tell Tavrin about ${asset.label}`,
    body: 'With one page on it, your agents can stop guessing and asking.',
    actionLabel: 'Add to Knowledge',
    href: '/knowledge',
    icon: 'FileText',
    priority: place === 0 ? 13 : 30 + place,
  }));
}

/**
 * Keeps the order of the rules. The sort in getRankedActions is stable, so lines of equal priority
 * would stay in that order too.
 */
const firing = (rules: readonly Rule[], kind: AdviceLine['kind'], workspaceId: string): AdviceLine[] =>
  rules.flatMap((rule) => {
    // A rule that does not apply answers false or undefined, and both become an empty array that
    // flatMap removes.
    const line = rule(workspaceId);
    return line ? [{ ...line, kind }] : [];
  });

/** The advice that applies to a workspace now, the most urgent first. */
export const getRankedActions = (workspaceId: string, kind?: AdviceLine['kind']): AdviceLine[] =>
  [
    ...(kind === 'education' ? [] : firing(BLOCKERS, 'blocker', workspaceId)),
    ...(kind === 'blocker'
      ? []
      : [...firing(TIPS, 'education', workspaceId), ...missingKnowledge(workspaceId)]),
  ].toSorted((a, b) => a.priority - b.priority);

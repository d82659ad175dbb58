/*
 * Installs the Leads app in a workspace: an agent, three playbooks, a spreadsheet and the bindings
 * that tie the playbooks to it. All rows are built first, with ids that depend only on the
 * workspace, and then go in through one transaction that skips conflicts. A repeated install
 * therefore meets its own earlier rows instead of adding a second set. The insert of the sheet
 * decides what the caller is told and whether an event goes out.
 */
import { agents, artifactAppBindings, artifacts, type getDb, playbooks, timestamp } from '#main/db/index.ts';
import { prepareArtifactContent } from '#main/files/index.ts';
import { eventBus } from '#main/lib/index.ts';
import { leadsArtifactId } from '#shared/leadsApp.ts';
import { BOUND_ARTIFACT_INPUT_KEY } from '#shared/runLimits.ts';
import type { PlaybookParam } from '#shared/schemas/playbookParam.ts';
import { serializeSpreadsheetContent } from '#shared/spreadsheets/index.ts';
import {
  DIGEST_INSTRUCTIONS,
  DRAFT_INSTRUCTIONS,
  ENRICH_INSTRUCTIONS,
  LEADS_COLUMNS,
  LEADS_ROWS,
} from './leadsContent.ts';

type NewPlaybook = typeof playbooks.$inferInsert;

/**
 * Used unchanged by playbooks without a trigger. `makePlaybookRow` turns it into a constant for
 * those that have one.
 */
const BOUND_INPUT_PARAM: PlaybookParam = {
  kind: 'prompt',
  id: BOUND_ARTIFACT_INPUT_KEY,
  name: BOUND_ARTIFACT_INPUT_KEY,
  type: 'text',
  label: 'Bound artifact',
  description: 'The Leads spreadsheet this app reads and writes. Set automatically by the binding bar.',
  required: true,
};

/** In the order of their buttons. */
const APPS = ['enrich', 'draft', 'digest'] as const;
/**
 * As the key of `PLAYBOOKS`, this union makes an app without an entry there a compile error.
 */
type App = (typeof APPS)[number];

/**
 * Only the digest has a trigger. Its cron expression means Mondays at 9:00, and it stays off until
 * somebody enables it.
 */
const PLAYBOOKS: Record<App, Pick<NewPlaybook, 'name' | 'description' | 'instructions' | 'trigger'>> = {
  enrich: {
    name: 'Enrich new leads',
    description: 'Fill in Title and Email for new leads, then mark them enriched.',
    instructions: ENRICH_INSTRUCTIONS,
  },
  draft: {
    name: 'Draft follow-ups',
    description: 'Draft follow-up emails for stale leads and mark their status.',
    instructions: DRAFT_INSTRUCTIONS,
  },
  digest: {
    name: 'Weekly pipeline digest',
    description: 'Summarize the pipeline into a weekly report (read-only on Leads).',
    instructions: DIGEST_INSTRUCTIONS,
    trigger: { type: 'schedule', enabled: false, schedule: '0 9 * * 1' },
  },
};

/** Adds what is missing and changes nothing that is there, so the owner's changes outlast a second install. */
export function installLeadsApp(db: Pick<ReturnType<typeof getDb>, 'transaction'>, workspaceId: string) {
  // For workspace `w`, `agent` gives `leads-agent-w` and `bind-draft` gives `leads-bind-draft-w`.
  // With another pattern, the next install would no longer recognise rows that are there and would
  // add new ones beside them.
  const idOf = (item: string) => `leads-${item}-${workspaceId}`;
  const artifactId = leadsArtifactId(workspaceId);
  const agentId = idOf('agent');
  const now = timestamp();
  const made = { workspaceId, createdAt: now };

  const agent: typeof agents.$inferInsert = {
    ...made,
    id: agentId,
    name: 'Leads agent',
    role: 'Pipeline assistant for the Leads working surface',
    description:
      'Runs the Leads apps (enrich, draft follow-ups, weekly digest) against the bound spreadsheet.',
    avatar: '📇',
    permissions: ['read_artifacts', 'write_artifacts'],
    riskTolerance: 'low',
  };
  const content = serializeSpreadsheetContent({
    sheets: [{ name: 'Leads', columns: LEADS_COLUMNS, rows: LEADS_ROWS }],
    activeSheet: 0,
  });
  const sheet: typeof artifacts.$inferInsert = {
    ...made,
    ...prepareArtifactContent({ type: 'spreadsheet', content }),
    id: artifactId,
    name: 'Leads',
    type: 'spreadsheet',
    tags: ['leads'],
    lastModified: now,
    contentModifiedAt: now,
  };
  // The mere presence of a trigger decides, not whether it is enabled: the digest gets the sheet's
  // id as a constant from the start, so switching its schedule on needs no further change. The
  // other two keep the prompt parameter.
  const makePlaybookRow = (app: App): NewPlaybook => ({
    ...made,
    ...PLAYBOOKS[app],
    id: idOf(app),
    category: 'leads',
    requiredTools: ['get_entity', 'edit', 'output'],
    defaultAgentId: agentId,
    // On a schedule nobody is there to name the sheet.
    inputs: [
      PLAYBOOKS[app].trigger
        ? { ...BOUND_INPUT_PARAM, kind: 'constant', value: artifactId }
        : BOUND_INPUT_PARAM,
    ],
    lastModified: now,
  });
  // The position in `APPS` becomes the sort order: enrich 0, draft 1, digest 2. The creation time
  // cannot separate these rows, since they share it.
  const bindings = APPS.map((app, sortOrder) => ({
    ...made,
    id: idOf(`bind-${app}`),
    artifactId,
    playbookId: idOf(app),
    sortOrder,
  }));

  // One transaction, so a failing insert leaves no half-installed app behind.
  const alreadyInstalled = db.transaction((tx) => {
    tx.insert(agents).values(agent).onConflictDoNothing().run();
    tx.insert(playbooks).values(APPS.map(makePlaybookRow)).onConflictDoNothing().run();
    tx.insert(artifactAppBindings).values(bindings).onConflictDoNothing().run();
    // No changed row means that the sheet's id was taken. An install that only restores a missing
    // playbook therefore still answers `alreadyInstalled: true`.
    return tx.insert(artifacts).values(sheet).onConflictDoNothing().run().changes === 0;
  });
  // Emitted once the transaction has returned, so a listener that looks the sheet up finds it.
  if (!alreadyInstalled) eventBus.emit({ type: 'artifact.created', artifactId, artifactType: 'spreadsheet' });
  return {
    artifactId,
    agentId,
    playbookIds: { enrich: idOf('enrich'), draft: idOf('draft'), digest: idOf('digest') },
    bindingIds: bindings.map(({ id }) => id),
    alreadyInstalled,
  };
}

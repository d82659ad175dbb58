/*
 * Collects the data migrations into one list of named tasks and passes it, with the open
 * connection, to `runStoreTasks`. Each task states the tables it is concerned with and takes from
 * the connection either the query builder or the raw SQLite handle, whichever its migration works
 * with. Some migrations return counts that are logged here; the others are called for their effect
 * alone. The episodic migration is not in the list: it works on one workspace at a time and does
 * keep a marker.
 */
import { createLogger } from '#main/log/index.ts';
import type { DatabaseConnection } from '../connection/openDatabaseConnection.ts';
import { runStoreTasks, type StoreTask } from '../opening/runStoreTasks.ts';
import { mergeAgentLinkedKnowledgeDocs, migrateShadowPinsToLinkedKnowledge } from './knowledgeLinks.ts';
import { renamePilotCoordinator } from './pilotCoordinator.ts';
import { migratePlaybookParamKinds } from './playbookParamKinds.ts';
import { migrateRunnableTodosToPlaybooks } from './runnableTodos.ts';
import { retireSamGovSources } from './samGovSources.ts';
import { migrateLongTermToTopicProjections } from './topicProjections.ts';

const log = createLogger('migration');

/** Each finds its rows by their old shape, so it needs no marker and does nothing once it is done. */
const migrations: readonly StoreTask[] = [
  {
    name: 'Recurring to-do migration',
    tables: ['todos', 'playbooks', 'hooks', 'workflow_runs'],
    // A migrated to-do is deleted, so the next run does not find it, counts 0 and logs nothing.
    run({ db }) {
      const { migrated } = migrateRunnableTodosToPlaybooks(db);
      if (migrated > 0) log.info({ migrated }, 'Recurring to-dos are playbooks now');
    },
  },
  {
    name: 'Playbook parameter migration',
    tables: ['playbooks', 'todos'],
    // Demoted playbooks are counted in `migrated` too: three changed playbooks, one of them
    // demoted, give 3 and a list of one.
    run({ db }) {
      const { migrated, demoted } = migratePlaybookParamKinds(db);
      if (migrated > 0) log.info({ migrated }, 'The parameters of older playbooks have a kind now');
      // A warning, because these playbooks have stopped running until their owner acts. The
      // entries name the values that are missing.
      if (demoted.length > 0) {
        log.warn({ demoted }, 'Playbooks that ask for values on a schedule are drafts now');
      }
    },
  },
  {
    name: 'Retirement of sam.gov',
    tables: ['playbook_sources', 'credentials', 'credential_host_bindings'],
    run({ db }) {
      const removed = retireSamGovSources(db);
      if (removed > 0) log.info({ removed }, 'Removed the playbook sources of sam.gov and their keys');
    },
  },
  {
    name: 'Pilot coordinator rename',
    tables: ['rfp_email_pilots', 'rfp_email_outbox'],
    // Works on the raw handle because the update edits JSON inside SQL. A renamed row no longer
    // holds the former name, so it is not counted twice.
    run({ sqlite }) {
      const renamed = renamePilotCoordinator(sqlite);
      if (renamed > 0) log.info({ renamed }, 'Pilot coordinators have the current default name');
    },
  },
  {
    name: 'Shadow pin migration',
    tables: ['agents', 'memory_items'],
    // Returns nothing and writes its own log lines, as does the document merge below.
    run: ({ db }) => migrateShadowPinsToLinkedKnowledge(db),
  },
  {
    name: 'Long-term → projections migration',
    tables: ['memory_items', 'knowledge_projections'],
    run: ({ sqlite }) => migrateLongTermToTopicProjections(sqlite),
  },
  {
    name: 'Agent linked knowledge-doc merge',
    tables: ['agents'],
    run: ({ db }) => mergeAgentLinkedKnowledgeDocs(db),
  },
];

/** Brings rows that older versions have written into today's shape. */
export const migrateOldRows = (connection: DatabaseConnection): void => runStoreTasks(migrations, connection);

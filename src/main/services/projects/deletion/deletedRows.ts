import { getTableName } from 'drizzle-orm';
import type { SQLiteTable } from 'drizzle-orm/sqlite-core';
import * as tables from '#main/db/index.ts';
import { contractRecordTables } from '#main/oversight/index.ts';

/** Rows that go with a workspace. In the condition, `?` is its id. */
export interface DeletedRows {
  table: string;
  condition: string;
}

/** The things whose saved versions go with them. */
export const versionedTables = [
  tables.knowledgeDocs,
  tables.memoryItems,
  tables.artifacts,
  tables.playbooks,
  tables.agents,
] as const;

const rowsOf = (table: SQLiteTable): DeletedRows => ({
  table: getTableName(table),
  condition: 'workspace_id = ?',
});

/** Rows that name something of the workspace without a foreign key. */
const hangingFrom = (parent: SQLiteTable, table: SQLiteTable, column: string): DeletedRows => ({
  table: getTableName(table),
  condition: `${column} IN (SELECT id FROM ${getTableName(parent)} WHERE workspace_id = ?)`,
});

/**
 * In an order that no foreign key forbids; what hangs from a row with ON DELETE CASCADE goes along. To-dos,
 * cards, skills, tools, connections and the knowledge graph with its pages and its ledger stay behind.
 */
export const deletedRows: readonly DeletedRows[] = [
  ...versionedTables.map((table) => hangingFrom(table, tables.entityVersions, 'entity_id')),
  hangingFrom(tables.artifacts, tables.artifactAttachments, 'artifact_id'),
  ...[
    tables.hooks,
    tables.workflowRuns,
    tables.chatSessions,
    tables.llmUsage,
    tables.feedDecisions,
    tables.homeCardVerdicts,
    tables.knowledgeDocs,
    tables.knowledgeApplicability,
    tables.knowledgeExtractionCache,
    tables.knowledgeGapSignals,
    tables.knowledgeGaps,
    tables.workspaceSettings,
    tables.memoryItems,
    tables.artifacts,
    tables.rfpOpportunities,
    tables.rfpScanObservations,
    tables.rfpScanSelectionItems,
    tables.rfpScanBudgetReservations,
    tables.rfpScanReductions,
    tables.rfpScanAssessments,
    tables.rfpScanCandidates,
    tables.rfpIdentityAliases,
    tables.rfpScanSourceCalls,
    tables.rfpScanRecords,
    tables.rfpScanTasks,
    tables.rfpScans,
    tables.rfpRequirements,
    tables.playbooks,
    tables.agents,
    ...contractRecordTables(),
    tables.dependencyReceipts,
    tables.programRoomActionDecisions,
    tables.programRoomActionGrants,
    tables.programRoomBudgetReservations,
    tables.programRoomBudgets,
    tables.programRoomConsultations,
    tables.programRoomGoalTasks,
    tables.programRoomKnowledge,
    tables.programRoomNextActions,
    tables.programRoomRequests,
    tables.programRoomResponsibilityRuns,
    tables.programRoomResponsibilities,
    tables.programRoomSetupBindings,
    tables.programRoomSetupItems,
    tables.programRoomSetupRevisions,
    tables.programRoomSetups,
    tables.programRoomInstances,
    tables.programSourceBindings,
    tables.programCharters,
    tables.programs,
    tables.roomCardActionSets,
    tables.quickbooksAccountCache,
    tables.programSourceClaims,
    tables.emailChannels,
    tables.rfpEmailPilots,
    tables.heldWork,
    tables.outsideTexts,
    tables.seenItems,
    tables.runWorkbenchEvidence,
    tables.stagedRecords,
    tables.sourcedClaims,
    // Their files lie in the workspace's folder.
    tables.datasets,
  ].map(rowsOf),
];

/*
 * Gathers the record tools into one read-only list, in which a consumer finds a tool by its
 * `name`, as the test fixture does.
 */
import type { ToolDefinition } from '../registry/toolDefinition.ts';
import { finalizeRecords } from './finalizeRecords.ts';
import { mergeRecords, mergeRecordsV2 } from './mergeRecords.ts';
import { normalizeJson } from './normalizeJson.ts';
import { renderDigest, stageOpportunities } from './opportunityTools.ts';
import { filterUnseen, markSeen } from './seenTools.ts';
import { foldRecords, listCollections, queryRecords, stageRecord } from './stagingTools.ts';
import { verifyRecords } from './verifyRecords.ts';

/**
 * Both merge tools are listed, since they differ in which of two equal items survives.
 */
export const recordTools: readonly ToolDefinition[] = [
  stageRecord,
  queryRecords,
  foldRecords,
  listCollections,
  markSeen,
  filterUnseen,
  mergeRecords,
  mergeRecordsV2,
  normalizeJson,
  verifyRecords,
  finalizeRecords,
  stageOpportunities,
  renderDigest,
];

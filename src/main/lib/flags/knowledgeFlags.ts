/*
 * Settles a knowledge flag from the workspace's stored boolean or else its default in the table;
 * no environment variable has a say here.
 */
import { readStoredFlag } from './readFlag.ts';

/** Each flag with its default. */
const KNOWLEDGE_FLAGS = {
  'knowledge.dualWrite': true,
  'knowledge.projectionsEnabled': true,
  'knowledge.retrieverV2': true,
  'knowledge.uiEntryPoint': true,
  'knowledge.lifecycleScheduled': false,
  'knowledge.continuousGraph': true,
  'knowledge.agenticWritingContext': true,
  'knowledge.broadenPush': true,
  'knowledge.simpleTabs': true,
  'knowledge.claimsSurfaces': false,
};
/**
 * Taken from the table's keys, so every flag that type-checks has a default.
 */
export type KnowledgeFlag = keyof typeof KNOWLEDGE_FLAGS;

export const getKnowledgeFlag = (workspaceId: string, flag: KnowledgeFlag): boolean =>
  readStoredFlag(workspaceId, flag, KNOWLEDGE_FLAGS[flag]);

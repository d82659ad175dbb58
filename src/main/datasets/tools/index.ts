/*
 * Collects the dataset tools, together with the one for sourced claims, into a single list that
 * the type checker keeps callers from changing.
 */
import type { ToolDefinition } from '#main/tools/index.ts';
import { createSourcedClaimTool } from '../claims/createSourcedClaimTool.ts';
import { exportExcel } from './exportExcel.ts';
import { describeDataset, queryDataset, validateDataset } from './readingTools.ts';
import { importDataset, promoteDataset } from './writingTools.ts';

export const datasetTools: readonly ToolDefinition[] = [
  importDataset,
  describeDataset,
  queryDataset,
  validateDataset,
  promoteDataset,
  exportExcel,
  createSourcedClaimTool,
];

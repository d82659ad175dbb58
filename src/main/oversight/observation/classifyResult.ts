import { z } from 'zod';
import type { runOutputMap } from '#main/db/index.ts';
import { computeContractHash, type CatalogTool } from '#main/plans/index.ts';
import type { ObservedStep } from '../observedPlan.ts';
import { hasSucceeded } from './runCalls.ts';

const MAX_ISSUES = 5;
const MAX_ERROR_CHARS = 500;

/** Whether an output has kept its tool's contract, or why that can't be told. */
export type Validation = typeof runOutputMap.$inferSelect.validation;

export interface ResultClassification {
  validation: Validation;
  definitionId?: string;
  definitionVersion?: string;
  /** As the plan has pinned it. */
  contractHash?: string;
  liveContractHash?: string;
  /** Only for `invalid`; it quotes no value of the output. */
  parseError?: string;
}

interface ObservedResult {
  definitionRef?: ObservedStep['definitionRef'];
  /** The tool as it is now. */
  tool?: CatalogTool | undefined;
  output: unknown;
  outcome?: string | undefined;
  truncated?: boolean | undefined;
}

/** Never fails. */
export function classifyResult(result: ObservedResult): ResultClassification {
  const { definitionRef: ref, tool, output, truncated } = result;
  const pinned = ref && {
    definitionId: ref.definitionId,
    definitionVersion: ref.version,
    contractHash: ref.contractHash,
  };
  const liveContractHash = tool && hashOf(tool);
  if (!tool || !liveContractHash) return { ...pinned, validation: 'no_contract' };

  const hashes = { ...pinned, liveContractHash };
  if (ref && ref.contractHash !== liveContractHash) return { ...hashes, validation: 'drifted' };
  if (!hasSucceeded(result)) return { ...hashes, validation: 'untyped' };
  if (truncated) return { ...hashes, validation: 'unreadable' };
  const { outputSchema, schemaConfidence = 'declared' } = tool;
  if (!outputSchema || schemaConfidence !== 'declared') return { ...hashes, validation: 'untyped' };
  return { ...hashes, ...checkOutput(outputSchema, output) };
}

function hashOf(tool: CatalogTool): string | undefined {
  try {
    return computeContractHash(tool);
  } catch {
    return undefined;
  }
}

function checkOutput(schema: z.ZodType | Record<string, unknown>, output: unknown): ResultClassification {
  try {
    const validator = schema instanceof z.ZodType ? schema : validatorOf(schema);
    if (!validator) return { validation: 'untyped' };
    const { error } = validator.safeParse(output);
    return error ? { validation: 'invalid', parseError: summarizeIssues(error) } : { validation: 'typed' };
  } catch (error) {
    const message = error instanceof Error ? error.message : 'unknown';
    return { validation: 'invalid', parseError: `schema threw: ${message}`.slice(0, MAX_ERROR_CHARS) };
  }
}

/** A server's expressions may never come to an end, so none is run: null for a schema that depends on them. */
function validatorOf(schema: Record<string, unknown>): z.ZodType | null {
  const json = JSON.stringify(schema, (key, value: unknown) =>
    key === 'pattern' && typeof value === 'string' ? undefined : value,
  );
  if (json.includes('"patternProperties":')) return null;
  return z.fromJSONSchema(JSON.parse(json) as Record<string, unknown>);
}

/** Only the message of a wrong type is kept: others may quote values. */
function summarizeIssues({ issues }: z.ZodError): string {
  const pieces = issues.slice(0, MAX_ISSUES).map(({ path, code, message }) => {
    const where = `${path.map(String).join('.') || '(root)'} [${code ?? 'invalid'}]`;
    return code === 'invalid_type' ? `${where}: ${message}` : where;
  });
  if (issues.length > MAX_ISSUES) pieces.push(`… +${issues.length - MAX_ISSUES} more`);
  return pieces.join('; ').slice(0, MAX_ERROR_CHARS);
}

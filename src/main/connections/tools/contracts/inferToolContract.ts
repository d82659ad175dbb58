import { DEFAULT_MCP_CONTRACT, type ToolContract } from '#shared/schemas/toolContract.ts';
import { toSnakeCase } from '#shared/toolNames.ts';
import type { ToolAnnotations } from '../../bridge/cachedTool.ts';
import { looksLikeDestructive, looksLikeExternalSend, namesMutation } from '../names/inferReadOnlyHint.ts';

const STRIPE = ['create_refund', 'finalize_invoice'];
const PAYPAL = ['create_refund', 'pay_order', 'accept_dispute_claim'];

/** Tools that move money or enter it in the books, by integration. */
export const FINANCIAL_TOOLS: ToolsByIntegration = {
  quickbooks: new Set(['create_purchase']),
  stripe: new Set(STRIPE),
  paypal: new Set(PAYPAL),
};

/** Tools that ask the owner every time, whatever was approved before: these, and some that can't be undone. */
export const FORCE_CONFIRM_TOOLS: ToolsByIntegration = {
  ...FINANCIAL_TOOLS,
  stripe: new Set([...STRIPE, 'cancel_subscription']),
  paypal: new Set([...PAYPAL, 'cancel_subscription']),
};

export interface InferredToolContract extends ToolContract {
  /** What decided the contract. */
  source: 'annotation' | 'prefix' | 'default';
}

const READ_ONLY_PREFIXES = /^(?:get|read|fetch|list|search|find|query|view|describe|count|retrieve)_/;
const EXTERNAL_WRITE_PREFIXES =
  /^(?:create|update|add|set|write|edit|insert|upsert|patch|put|modify|rename|move|upload|save|append|assign)_/;

/** Searches and lists of records. Folders, labels and the like only say where records are. */
const looksLikeExternalFetch = (name: string): boolean =>
  (/^(?:[a-z\d]+_)?(?:search|find|lookup|browse|discover)(?:_|$)/.test(name) ||
    /^(?:query_|(?:[a-z\d]+_)?list_.*s$)/.test(name) ||
    /_(?:search|lookup)$/.test(name)) &&
  !/(?:^|_)(?:director(?:y|ies)|folders?|labels?|tables?|columns?|schemas?|tools?)(?:_|$)/.test(name);

/** What a call of a connection's tool does to the world, as far as its annotations and its name tell. */
export function inferToolContract(toolName: string, annotations: ToolAnnotations = {}): InferredToolContract {
  const base = { ...DEFAULT_MCP_CONTRACT, toolName };
  const name = toSnakeCase(toolName);
  // The server's own word counts for more than a name that sounds like a read.
  const mayChange = annotations.readOnlyHint === false || namesMutation(toolName);
  const isFetch = !mayChange && looksLikeExternalFetch(name);

  const destructive = { sideEffects: 'destructive', riskLevel: 'critical', isIdempotent: false } as const;
  const read = { sideEffects: 'external_read', riskLevel: 'low', isIdempotent: true } as const;
  const send = { sideEffects: 'external_send', riskLevel: 'high', isIdempotent: false } as const;
  const write = { sideEffects: 'external_write', riskLevel: 'high', isIdempotent: false } as const;

  if (annotations.destructiveHint === true) return { ...base, ...destructive, source: 'annotation' };
  if (annotations.readOnlyHint === true) {
    return { ...base, ...read, producesExternalRecords: isFetch, source: 'annotation' };
  }
  if (looksLikeDestructive(toolName)) return { ...base, ...destructive, source: 'prefix' };
  if (looksLikeExternalSend(toolName)) return { ...base, ...send, source: 'prefix' };
  if (isFetch) {
    return { ...base, ...read, producesExternalRecords: true, source: 'prefix' };
  }
  if (READ_ONLY_PREFIXES.test(name) && !mayChange) {
    return { ...base, ...read, producesExternalRecords: false, source: 'prefix' };
  }
  if (EXTERNAL_WRITE_PREFIXES.test(name)) return { ...base, ...write, source: 'prefix' };
  return { ...base, ...write, producesExternalRecords: false, source: 'default' };
}

type ToolsByIntegration = Readonly<Record<string, ReadonlySet<string>>>;

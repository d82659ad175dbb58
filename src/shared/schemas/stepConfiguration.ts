import { z } from 'zod';
import { OnEmptyBehaviorSchema } from './planVocabulary.ts';
import type { SemanticOperation } from './semanticPlan.ts';
import type { RecompileStatus } from './workflowGraph.ts';

/** Names that must never become a key of a record that is written to. */
export const RESERVED_FIELD_NAMES: ReadonlySet<string> = new Set(['__proto__', 'constructor', 'prototype']);

export const CompletionGuidanceSchema = z.array(z.string().trim().min(1).max(500)).max(20);

export interface ConfigurationField {
  /** Of a tool's nested input: "parent.child". */
  key: string;
  label: string;
  type: 'string' | 'number' | 'integer' | 'boolean' | 'enum' | 'string_list';
  required: boolean;
  options?: string[];
  minimum?: number;
  maximum?: number;
  multiline?: boolean;
}

/** The form of one operation. */
export interface StepConfiguration {
  revision: number;
  /** These three are absent for a step that is no operation of the plan. */
  operationId?: string | undefined;
  operation?: SemanticOperation | undefined;
  fingerprint?: string | undefined;
  editable: boolean;
  /** Why it is not editable. */
  reason?: string | undefined;
  fields: ConfigurationField[];
  toolFields: ConfigurationField[];
  toolArgs: Record<string, unknown>;
  /** By the keys of `fields`. */
  values: Record<string, unknown>;
  /** By the keys of `toolFields`. */
  toolValues: Record<string, unknown>;
}

/** Only what changed. */
export const StepConfigurationPatchSchema = z.object({
  title: z.string().optional(),
  goal: z.string().optional(),
  query: z.string().optional(),
  completionGuidance: z.array(z.string()).optional(),
  onEmpty: OnEmptyBehaviorSchema.optional(),
  /** Nested, and merged into the stored arguments. */
  toolArgs: z.record(z.string(), z.unknown()).optional(),
  /** Keys of tool fields. */
  unsetToolArgs: z.array(z.string()).optional(),
});
export type StepConfigurationPatch = z.infer<typeof StepConfigurationPatchSchema>;

export type StepConfigurationResult = { revision: number } & (
  | { saved: false; error: string }
  | { saved: true; ok: boolean; compileStatus: RecompileStatus }
);

export const withoutBlankLines = (lines: readonly string[]): string[] =>
  lines.map((line) => line.trim()).filter(Boolean);

/** What is wrong with a value of the form, for the owner. The window and the main process both ask. */
export function validateLiteral(value: unknown, field: ConfigurationField): string | undefined {
  const { label, type, minimum, maximum } = field;
  if (type === 'string_list') {
    const lines = z.array(z.string()).safeParse(value).data;
    if (!lines) return `${label} must be a list of text`;
    return CompletionGuidanceSchema.safeParse(withoutBlankLines(lines)).success
      ? undefined
      : 'Use at most 20 success criteria, each up to 500 characters.';
  }
  if (value === undefined || value === '') return field.required ? `${label} is required` : undefined;
  if (type === 'string' || type === 'enum') {
    if (typeof value !== 'string') return `${label} must be text`;
    return type === 'enum' && !field.options?.includes(value) ? `Choose a valid ${label}` : undefined;
  }
  if (type === 'boolean') return typeof value === 'boolean' ? undefined : `${label} must be true or false`;
  const isValid = type === 'integer' ? Number.isInteger : Number.isFinite;
  if (typeof value !== 'number' || !isValid(value)) return `${label} must be a valid ${type}`;
  if (minimum !== undefined && value < minimum) return `${label} must be at least ${minimum}`;
  if (maximum !== undefined && value > maximum) return `${label} must be at most ${maximum}`;
  return undefined;
}

import { z } from 'zod';
import type { StepInputSource } from './physicalStep.ts';
import { SemanticOperationTypeSchema } from './planVocabulary.ts';
import type { SemanticCompileResult } from './semanticCompileResult.ts';
import type { SemanticOperation } from './semanticPlan.ts';

/** A draft's semantic plan as the canvas edits it. */
export interface WorkflowGraph {
  revision: number;
  /** Absent without a plan. */
  fingerprint?: string | undefined;
  operations: SemanticOperation[];
  editable: boolean;
  /** Why it is not editable. */
  reason?: string | undefined;
  /** By step, the wires that feed it. */
  bindings: Record<string, StepInputSource[]>;
  /** By step, the field that it hands on. */
  outputFields: Record<string, string>;
}

const ends = { sourceId: z.string(), targetId: z.string() };

export const WorkflowGraphCommandSchema = z.discriminatedUnion('kind', [
  z.object({
    kind: z.literal('add_step'),
    type: SemanticOperationTypeSchema.exclude(['ask_approval']),
    title: z.string(),
    goal: z.string(),
    /** Of a search or a fetch. */
    query: z.string().optional(),
    /** The step whose result it works on. */
    afterId: z.string().optional(),
  }),
  z.object({
    kind: z.literal('connect'),
    ...ends,
    /** "Uses output" or "Runs after". It replaces the connection that the two steps had. */
    connection: z.enum(['data', 'order']),
    /** The input that a data connection feeds; may be left out when the target has only one. */
    toField: z.string().optional(),
  }),
  /** From an approval gate to the step that it guards, this removes the gate. */
  z.object({ kind: z.literal('disconnect'), ...ends }),
  z.object({
    kind: z.literal('add_approval'),
    targetId: z.string(),
    title: z.string().optional(),
    /** What the person should check. */
    goal: z.string().optional(),
  }),
]);
export type WorkflowGraphCommand = z.infer<typeof WorkflowGraphCommandSchema>;

export type RecompileStatus = SemanticCompileResult['status'] | 'failed';

export interface WorkflowGraphEditResult {
  saved: true;
  compileStatus: RecompileStatus;
  /** For the owner. */
  message: string;
  revision: number;
}

import type { ModelTier } from './candidates.ts';

type TaskPolicy =
  | { strategy: 'tier'; tier: ModelTier }
  | { strategy: 'compile' }
  | { strategy: 'fixed'; model: string }
  /** The agent runtime chooses from what the owner chose for the agent and the workspace. */
  | { strategy: 'in_place' };

const tier = (name: ModelTier): TaskPolicy => ({ strategy: 'tier', tier: name });
const fixed = (model: string): TaskPolicy => ({ strategy: 'fixed', model });

const policies = {
  agent_routing: tier('economy'),
  artifact_generate: tier('balanced'),
  authoring_alternatives: tier('balanced'),
  card_actions: tier('economy'),
  compile_repair: { strategy: 'compile' },
  context_compression: fixed('claude-haiku-4-5'),
  context_light: tier('economy'),
  expense_resolver: tier('balanced'),
  fallback_advisor: tier('balanced'),
  feed_rank: tier('economy'),
  finalization_critic: tier('balanced'),
  // The owner signs what it writes.
  inbox_draft: tier('balanced'),
  inbox_triage: fixed('claude-haiku-4-5'),
  judge: tier('balanced'),
  judgment_tool: fixed('claude-haiku-4-5'),
  knowledge_extraction: tier('normal'),
  knowledge_gap: tier('normal'),
  knowledge_query: tier('normal'),
  memory_extraction: tier('economy'),
  output_preview: tier('economy'),
  plan_critique: tier('reasoning'),
  program_proposal: tier('balanced'),
  // Amounts read wrong would end up in the books.
  receipt_photo: fixed('claude-sonnet-5'),
  rfp_assessment: tier('balanced'),
  room_voice: tier('normal'),
  run_agent: { strategy: 'in_place' },
  run_agent_aux: tier('normal'),
  run_default_fallback: tier('balanced'),
  run_summary: tier('economy'),
  suggestion_light: tier('economy'),
} satisfies Record<string, TaskPolicy>;

export type TaskKind = keyof typeof policies;

/** How the model is chosen for each kind of call that no owner picks one for. */
export const TASK_POLICY: Readonly<Record<TaskKind, TaskPolicy>> = policies;

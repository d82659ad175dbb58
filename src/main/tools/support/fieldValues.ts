import { AgentSchema } from '#shared/schemas/agent.ts';

/** What the columns of a to-do hold. Anything else would make its row vanish from the screens. */
export const TODO_PRIORITIES = ['low', 'medium', 'high'] as const;
export const TODO_STATUSES = ['pending', 'in_progress', 'awaiting_review', 'done', 'cancelled'] as const;

const { shape } = AgentSchema;
export const AGENT_STATUSES = shape.status.options;
export const RISK_TOLERANCES = shape.riskTolerance.options;
export const PLAN_APPROVALS = shape.planApproval.options;
export const OUTPUT_LENGTHS = shape.outputLength.options;
export const CITATION_POLICIES = shape.citationPolicy.options;

import type { AuthoringRequirements } from '../../schemas/authoringRequirements.ts';
import type { SemanticPlan } from '../../schemas/semanticPlan.ts';
import type { SolutionPlaybook } from '../solutionPack.ts';

type SeededFields = Pick<
  SolutionPlaybook,
  'name' | 'description' | 'semanticPlan' | 'requirements' | 'inputs' | 'trigger' | 'defaultAgentIndex'
>;

/** What a playbook takes from its seed plan, so that its form and its schedule cannot differ from it. */
export function seeded(semanticPlan: SemanticPlan, requirements: AuthoringRequirements): SeededFields {
  const { cadence } = requirements;
  return {
    name: semanticPlan.title,
    description: semanticPlan.objective,
    semanticPlan,
    requirements,
    defaultAgentIndex: 0,
    inputs: requirements.inputs.map(({ id, name, type, label, required, defaultValue }) => ({
      kind: 'prompt',
      id,
      name,
      type,
      label,
      // Nobody fills in a form on a schedule: the run takes the value saved at set-up as the default.
      required: required && cadence.kind !== 'schedule',
      ...(defaultValue !== undefined && { defaultValue }),
    })),
    // A schedule spends money, so it stays off until the owner turns it on.
    ...(cadence.kind === 'schedule' && {
      trigger: { type: 'schedule', schedule: cadence.cron, timezone: cadence.timezone, enabled: false },
    }),
  };
}

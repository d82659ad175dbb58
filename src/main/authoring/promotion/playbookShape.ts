/**
 * Checks whether a playbook is complete enough and lists what is amiss, each issue under a code.
 * How grave an issue is depends on what the user is about to do, so severity is not part of the
 * issue but is looked up by code and transition. One list can thus serve saving, scheduling and
 * running.
 */
interface PlaybookShape {
  name: string;
  instructions: string;
  description: string;
  stepCount: number;
  compiledStepCount: number;
  params: readonly { id: string; name: string }[];
  hasFinalOutputFormat: boolean;
  hasSampleOutput: boolean;
}

type Severity = 'error' | 'warning' | 'info';
type Transition = 'save' | 'schedule' | 'run';

/**
 * The codes of ShapeIssue are derived from these keys, so a new check starts with a row here, and
 * the type demands a severity for all three transitions.
 */
const SEVERITIES = {
  'missing-name': { save: 'error', schedule: 'error', run: 'error' },
  'missing-instructions-and-steps': { save: 'error', schedule: 'error', run: 'error' },
  'input-duplicate-name': { save: 'warning', schedule: 'error', run: 'error' },
  'missing-final-output': { save: 'warning', schedule: 'error', run: 'warning' },
  'missing-sample-output': { save: 'info', schedule: 'info', run: 'info' },
} as const satisfies Record<string, Record<Transition, Severity>>;

interface ShapeIssue {
  code: keyof typeof SEVERITIES;
  message: string;
  /** The field to bring into view. */
  focus?: string;
  paramId?: string;
}

export const severityForShapeIssue = (code: ShapeIssue['code'], transition: Transition): Severity =>
  SEVERITIES[code][transition];

export function checkPlaybookShape(shape: PlaybookShape): ShapeIssue[] {
  const issues: ShapeIssue[] = [];
  // Either count is enough: 0 written steps and 3 compiled ones count as 3.
  const stepCount = Math.max(shape.stepCount, shape.compiledStepCount);
  if (!shape.name.trim()) {
    issues.push({ code: 'missing-name', message: 'Playbook name is required.', focus: 'name' });
  }
  if (!shape.instructions.trim() && !shape.description.trim() && stepCount === 0) {
    const message = 'Playbook must have either instructions or at least one step.';
    issues.push({ code: 'missing-instructions-and-steps', message, focus: 'instructions' });
  }
  const seen = new Set<string>();
  for (const { id, name: written } of shape.params) {
    const name = written.trim();
    // Names are compared trimmed and with their case. Blank ones are passed over, so two unnamed
    // inputs are not duplicates. For `a`, ` a ` and `a`, the second and the third are reported.
    if (name && seen.has(name)) {
      const message = `Input parameter "${name}" is defined more than once.`;
      // An empty id spreads to nothing, which leaves `focus` out instead of pointing at no input.
      issues.push({
        code: 'input-duplicate-name',
        message,
        paramId: id,
        ...(id && { focus: `input:${id}` }),
      });
    }
    seen.add(name);
  }
  if (stepCount >= 2 && !shape.hasFinalOutputFormat) {
    const message = 'Multi-step playbooks should define an output format so the verifier can enforce it.';
    issues.push({ code: 'missing-final-output', message, focus: 'finalOutput' });
  }
  if (shape.hasFinalOutputFormat && !shape.hasSampleOutput) {
    const message = 'No sample output — consider using the planner to generate an output preview.';
    issues.push({ code: 'missing-sample-output', message, focus: 'sampleOutput' });
  }
  return issues;
}

/*
 * Checks what can be judged from the playbook alone: whether it says what to do, whether its
 * inputs can get values, and whether its credentials can be read. The three checks are
 * independent, and their issues are joined in that order.
 */
import { collectPlaybookCredentialRefs } from '#main/connections/index.ts';
import type { PlaybookIssue } from '#main/contracts/playbookChecks.ts';
import { verifyCredential } from '#main/tools/index.ts';
import { promptParamsOnUnattendedTrigger, type PlaybookParam } from '#shared/schemas/playbookParam.ts';
import type { PlaybookShape } from './playbookShape.ts';

/** What is wrong with the playbook itself, whoever carries it out. */
export const contentIssues = (shape: PlaybookShape): PlaybookIssue[] => [
  ...workIssues(shape),
  ...inputIssues(shape),
  ...credentialIssues(shape),
];

function workIssues(shape: PlaybookShape): PlaybookIssue[] {
  const { description, instructions, steps, compiledStepCount, compiledPlan } = shape;
  // Text made of nothing but spaces counts as no text.
  const saysWhatToDo = Boolean(description.trim() || instructions?.trim());
  if (!saysWhatToDo && steps.length === 0 && compiledStepCount === 0) {
    return [
      {
        code: 'playbook-empty',
        severity: 'error',
        message: 'This workflow does not say what to do. Write its instructions or add a step.',
        fix: { view: 'editor' },
      },
    ];
  }
  // An outdated plan matters only if it has steps.
  if (compiledStepCount === 0 || !compiledPlan?.outdated) return [];
  return [
    {
      code: 'plan-outdated',
      severity: 'info',
      message: 'This workflow has changed since its steps were worked out. Open it to bring them up to date.',
      fix: { view: 'editor' },
    },
  ];
}

/** A value that is missing in a prompt is asked for; in a constant nobody will ever give it. */
export const hasFixedValue = ({ kind, value, defaultValue }: Partial<PlaybookParam>): boolean => {
  // Only undefined, null and the empty string count as unset, so a default of 0 or false is a
  // fixed value.
  const fixed = kind === 'constant' ? value : defaultValue;
  return fixed !== undefined && fixed !== null && fixed !== '';
};

/**
 * Gives each input at most one issue; the first check that applies ends the matter. A later input
 * with a name already seen gets only the repetition warning, and its value isn't looked at.
 */
function inputIssues({ inputs, trigger }: PlaybookShape): PlaybookIssue[] {
  const fix = { view: 'editor', focus: 'inputs' } as const;
  const unasked = new Set(promptParamsOnUnattendedTrigger(inputs, trigger));
  const seen = new Set<string>();
  return inputs.flatMap((input): PlaybookIssue[] => {
    const { id, name, kind, required } = input;
    const label = input.label || name;
    const target = { type: 'input', paramId: id } as const;
    if (seen.has(name)) {
      return [
        {
          code: 'input-name-repeated',
          severity: 'warning',
          message: `Two inputs are named "${name}", so a run gets one value for both. Rename or delete one of them.`,
          target,
          fix,
          secondaryFix: { action: 'remove-input' },
        },
      ];
    }
    seen.add(name);
    if (hasFixedValue(input)) return [];
    // `required` left undefined counts as required; only an explicit false lets an empty constant
    // pass this check.
    if (kind === 'constant' && required !== false) {
      return [
        {
          code: 'input-value-missing',
          severity: 'warning',
          message: `"${label}" is a fixed value, but none is set. Enter it in the playbook.`,
          target,
          fix,
        },
      ];
    }
    if (!unasked.has(name)) return [];
    return [
      {
        code: 'input-needs-owner',
        severity: 'info',
        message: `Nobody can give "${label}" when the schedule starts this workflow. Give it a fixed value.`,
        target,
        fix,
      },
    ];
  });
}

function credentialIssues(shape: PlaybookShape): PlaybookIssue[] {
  return collectPlaybookCredentialRefs(shape).flatMap((ref): PlaybookIssue[] => {
    const { level } = verifyCredential(shape.workspaceId, ref);
    // These two levels are enough. Of the rest, "missing" asks the owner to add the credential,
    // and any other level asks for the field to be entered again.
    if (level === 'decryptable' || level === 'structurally_valid') return [];
    const isMissing = level === 'missing';
    return [
      {
        code: isMissing ? 'credential-missing' : 'credential-unreadable',
        severity: 'warning',
        message: isMissing
          ? `The credential "${ref.name}" is not saved. Add it with its "${ref.field}" in Settings.`
          : `The "${ref.field}" of the credential "${ref.name}" is empty or can't be read. Enter it again in Settings.`,
        fix: { view: 'credentials', focus: ref.name },
      },
    ];
  });
}

import type { CompileQuestion } from '#shared/schemas/compileQuestion.ts';
import type { FieldMapping } from '#shared/schemas/semanticCompileResult.ts';
import { findLearnedDefaults } from '../sessions/learnedDefaults.ts';
import { suggestWorkspaceValues } from './valueSuggestions.ts';

/** The saved answers with a new one, which replaces that for the same step, or for the same tool without a step. */
export function withAnswer(mappings: readonly FieldMapping[], answer: FieldMapping): FieldMapping[] {
  const isReplaced = ({ field, stepId, toolName }: FieldMapping) =>
    field === answer.field &&
    (answer.stepId ? stepId === answer.stepId : !stepId && toolName === answer.toolName);
  return [...mappings.filter((mapping) => !isReplaced(mapping)), answer];
}

/** Only offers: what suited other playbooks, a recipient above all, need not suit this one. */
export function offerValues(workspaceId: string, questions: CompileQuestion[]): CompileQuestion[] {
  if (!questions.some(({ target }) => target?.field)) return questions;
  const defaults = findLearnedDefaults(workspaceId);
  return questions.map((question) => {
    const { target, prompt } = question;
    if (!target?.field) return question;
    const known = defaults.find(
      ({ toolName, field }) => toolName === target.toolName && field === target.field,
    );
    const suggestedValues = suggestWorkspaceValues({ workspaceId, fieldName: target.field });
    return {
      ...question,
      ...(known && { prompt: `${prompt} (In earlier workflows you chose ${JSON.stringify(known.value)}.)` }),
      ...(suggestedValues.length > 0 && { suggestedValues }),
    };
  });
}

/*
 * Puts the owner's answers into steps whose required inputs are empty, and turns the gaps that
 * remain into questions. withSavedAnswers works on a step, convertUnwiredToQuestions on the errors
 * found for a plan. Both look answers up through answerFor, so they agree on what counts as
 * answered.
 */
import type { CompilationError } from '#shared/schemas/compilationError.ts';
import type { CompileQuestion } from '#shared/schemas/compileQuestion.ts';
import type { PhysicalStep } from '#shared/schemas/physicalStep.ts';
import type { FieldMapping } from '#shared/schemas/semanticCompileResult.ts';
import { toolOf, type ToolCatalog } from '../context/toolCatalog.ts';
import { propertiesOf, sourcePolicyOf } from '../toolSchemas.ts';
import { unwiredInputs } from '../validation/dataflowChecks.ts';

/** The latest answer for this very step, else the latest for its tool. */
function answerFor(
  { stepId, toolName }: { stepId?: string | undefined; toolName?: string | undefined },
  field: string,
  mappings: readonly FieldMapping[],
): FieldMapping | undefined {
  // A mapping without a value is no answer, while null or false is one. Later mappings win. An
  // answer given for another step is not borrowed through the shared tool name, since the second
  // search skips mappings that have a stepId.
  const answers = mappings.filter((mapping) => mapping.field === field && mapping.value !== undefined);
  return (
    answers.findLast((answer) => answer.stepId && answer.stepId === stepId) ??
    answers.findLast((answer) => !answer.stepId && answer.toolName === toolName)
  );
}

/** Fills the step's required inputs that have neither a value nor a wire with what the owner has answered. */
export function withSavedAnswers(
  step: PhysicalStep,
  catalog: ToolCatalog,
  mappings: readonly FieldMapping[],
): PhysicalStep {
  const tool = toolOf(step, catalog);
  // Without a tool in the catalog the required inputs are unknown, so the step passes unchanged.
  const answered = (tool ? unwiredInputs(step, tool) : []).flatMap((field) => {
    const answer = answerFor({ stepId: step.id, toolName: step.toolName }, field, mappings);
    // The pair is wrapped in a second array because flatMap removes one level.
    return answer ? [[field, answer.value] as const] : [];
  });
  if (answered.length === 0) return step;
  return { ...step, staticInputs: { ...step.staticInputs, ...Object.fromEntries(answered) } };
}

/** A missing input that only the owner can supply is a question rather than an error, until it is answered. */
export function convertUnwiredToQuestions(
  found: readonly CompilationError[],
  catalog: ToolCatalog,
  mappings: readonly FieldMapping[],
): { questions: CompileQuestion[]; errors: CompilationError[] } {
  // An error ends up as an error, as a question, or in neither list. The last happens when the
  // owner has already answered, so the step itself must get its value through withSavedAnswers.
  const questions: CompileQuestion[] = [];
  const errors: CompilationError[] = [];
  for (const error of found) {
    const { code, suppressedBy, field, toolName, stepId, errorId } = error;
    const tool = toolOf(error, catalog);
    if (
      suppressedBy ||
      code !== 'required_input_unwired' ||
      !field ||
      !tool ||
      sourcePolicyOf(tool, field) !== 'user'
    ) {
      // Suppressed errors, other codes, errors without a known tool or field, and fields that the
      // owner is not the source for stay errors.
      errors.push(error);
    } else if (!answerFor(error, field, mappings)) {
      const description = new Map(propertiesOf(tool.inputSchema)).get(field)?.description;
      // The question takes over the error's id, which is the id that the answering tool is told to
      // pass back.
      questions.push({
        id: errorId,
        prompt:
          typeof description === 'string' && description
            ? `${toolName} needs a value for "${field}": ${description}`
            : `${toolName} requires "${field}" but no value was provided. What should be used?`,
        target: { operationId: stepId, field, toolName },
        sourcePolicy: 'user',
        repairTool: 'answer_compile_question',
        repairHint: 'Call answer_compile_question with this question id and a value for the field.',
      });
    }
  }
  return { questions, errors };
}

import { heldMessages, type HeldQuestion } from '#main/contracts/heldMessages.ts';
import { queryTerms, stemOf } from '#main/knowledge/index.ts';
import { ANSWERS_JOBS } from '../../desk/builtInToolsFor.ts';
import type { PromptDraft } from './PromptDraft.ts';

const MAX_QUESTIONS = 5;

/**
 * What jobs ask on Home: the owner may answer it in a chat. A question in which a stranger's words may stand is only
 * named unless the message touches it, since whoever reads them asks the owner more from then on.
 */
export function heldQuestionsLayer({ request, desk, isNew }: PromptDraft) {
  const { task, message } = request;
  const isTold = desk.joined.some(({ name }) => name === ANSWERS_JOBS);
  const said = mattersOf(message);
  const told = (isTold ? heldMessages.questions(task.workspaceId) : [])
    .slice(0, MAX_QUESTIONS)
    .map((asked) => {
      const isWhole = !asked.isOutside || !said.isDisjointFrom(mattersOf(asked.question));
      return { line: lineOf(asked, isWhole), isOutside: isWhole && asked.isOutside };
    })
    .filter(({ line }) => isNew(line));
  const lines = told.map(({ line }) => line);
  return {
    text:
      lines.length > 0 ? `# Asked by jobs, waiting on Home for the owner's answer\n${lines.join('\n')}` : '',
    hasOutsideText: told.some(({ isOutside }) => isOutside),
  };
}

const lineOf = ({ id, job, question }: HeldQuestion, isWhole: boolean): string =>
  `- “${job}” [id:${id}]${isWhole ? `: ${question}` : ''}`;

const mattersOf = (text: string): ReadonlySet<string> =>
  new Set(
    queryTerms(text).flatMap(({ role, word }) => (role === 'name' || role === 'word' ? stemOf(word) : [])),
  );

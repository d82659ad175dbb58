/*
 * Plays the model in a wish: it hands out the recorded answers one by one and checks each against
 * the question it is given for. begin() sets the moment, answer() takes the next answer for each
 * request that offers tools, and end() counts those left over. A request without tools uses up no
 * recorded answer. Whatever does not fit is noted in faults as a sentence, and the play goes on.
 */
import { answerFriendly } from '#tests/support/standIns/friendlyAnswer.ts';
import type { ModelRequest, Part } from '#tests/support/standIns/modelStandIns.ts';
import { isJson, listOf, textOf, type Json } from '#tests/support/standIns/protocol.ts';
import type { ToolCall } from '#tests/support/standIns/script.ts';
import { findPassage, passagesIn, valueIn } from './passages.ts';
import type { Answer, Moment, Words } from './Wish.ts';

const NAMED_CHARS = 60;

/** Gives the recorded answers, and notes what they stood on that a question no longer holds. */
export class Mind {
  /** As sentences. */
  faults: string[] = [];
  questions: ModelRequest[] = [];
  #moment: Moment = { answers: [] };
  #given = 0;

  begin(moment: Moment): void {
    this.#moment = moment;
    this.#given = 0;
  }

  end(): void {
    // Below zero when more questions came than there were answers, which answer() has noted
    // already. With three answers and two questions, one is left.
    const left = this.#moment.answers.length - this.#given;
    if (left > 0) this.#note(`the last ${left} of its questions did not come`);
  }

  answer(request: ModelRequest): Part[] {
    this.questions.push(request);
    if (request.tools.length === 0) return this.#answerBeside(request);
    const answer = this.#moment.answers[this.#given++];
    if (answer) return this.#giveChecked(answer, request.body);
    this.#note('one question more came than was needed');
    return ['That is all.'];
  }

  #note(fault: string): void {
    const { says = 'a job', at } = this.#moment;
    this.faults.push(`${says.slice(0, NAMED_CHARS)}${at ? ` (${at})` : ''}: ${fault}`);
  }

  /** What is kept of the owner's words, names for chats, the order of Home and their like. */
  #answerBeside(request: ModelRequest): Part[] {
    const { from = [], facts = [] } = this.#moment.told ?? {};
    const asksFor = (field: string) => textOf(request.body.system).includes(`"${field}"`);
    if (asksFor('outdated') || asksFor('told')) {
      this.#checkPassages(from, passagesOf(request.body), 'the question about what was told');
      const told = facts.length > 0;
      return [JSON.stringify({ suggestions: [], facts, told, outdated: [], title: 'A wish', summary: '' })];
    }
    // Without the pauses of a model that thinks.
    return answerFriendly(request).filter((part) => typeof part === 'string');
  }

  #checkPassages(from: readonly Words[], passages: readonly string[], question: string): void {
    for (const words of from)
      if (!findPassage(passages, words)) this.#note(`${question} lacks a passage with “${words}”`);
  }

  #giveChecked({ from = [], text, calls = [] }: Answer, body: Json): Part[] {
    const question = `question ${this.#given}`;
    const passages = passagesOf(body);
    this.#checkPassages(from, passages, question);
    for (const { name, input } of calls) {
      // Undefined when the tool is not on offer. Then the single empty string below makes one note
      // that names the tool alone, in place of one for each field.
      const tool = JSON.stringify(listOf(body.tools).find((each) => each.name === name));
      const missing = tool
        ? fieldsIn(input).flatMap((field) =>
            new RegExp(`\\b${field}\\b`).test(tool) ? [] : `the field ${field} of `,
          )
        : [''];
      for (const what of missing) this.#note(`${question} lacks ${what}${name}`);
    }
    // Works on the calls as JSON text, so a placeholder is found however deep it lies in an input.
    // In {{id: letter new clients}} the label is id, and the value is looked up in the passages by
    // the words after the colon.
    const filled = JSON.stringify(calls).replace(
      /\{\{([^:]+): (.*?)\}\}/g,
      (_, label: string, words: string) => {
        const value = valueIn(passages, label, words);
        if (!value) this.#note(`${question} lacks the ${label} of “${words}”`);
        return value ?? 'unknown';
      },
    );
    return [
      ...(text ? [text] : []),
      ...(calls.length > 0 ? [{ calls: JSON.parse(filled) as ToolCall[] }] : []),
    ];
  }
}

const passagesOf = ({ system, tools, messages }: Json): string[] => [
  ...passagesIn(textOf(system)),
  ...listOf(tools).map((tool) => JSON.stringify(tool)),
  ...listOf(messages).flatMap(({ content }) => textsOf(content).flatMap(passagesIn)),
];

/** What a message tells. The calls in it are the model's own words. */
const textsOf = (content: unknown): string[] =>
  typeof content === 'string'
    ? [content]
    : listOf(content).flatMap(({ type, text, content: result }) =>
        type === 'tool_result' ? textsOf(result) : typeof text === 'string' ? text : [],
      );

/**
 * Names the fields at every depth, and lists are gone through too: { params: { criteria: [{ field:
 * 'TotalAmt' }] } } gives params, criteria and field.
 */
const fieldsIn = (input: unknown): string[] => {
  if (Array.isArray(input)) return input.flatMap(fieldsIn);
  return isJson(input) ? Object.entries(input).flatMap(([name, value]) => [name, ...fieldsIn(value)]) : [];
};

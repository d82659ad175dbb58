/*
 * Plays the model for cards: it proposes buttons as JSON text, and when one is pressed it writes a
 * brief and closes the action. What it does next depends only on the prompt or on how many results
 * are in, so it keeps no state.
 */
import type { ModelRequest } from '../modelStandIns.ts';
import type { Part } from '../script.ts';

/** Buttons for any card: a brief, and the first link of its source. Nothing for other questions. */
export function answerWithButtons({ prompt }: Pick<ModelRequest, 'prompt'>): string | undefined {
  // The three lines must follow each other exactly like this, or no title is found and there are
  // no buttons.
  const [, title] = /^## Card\nType: .*\nTitle: (.*)$/m.exec(prompt) ?? [];
  if (!title || !prompt.includes('## Buttons already on this card')) return undefined;
  // Takes the first listed link; without one, only the brief is offered.
  const [, target] = /^- entry "open_link", target "(.*?)"/m.exec(prompt) ?? [];
  const brief = {
    label: 'Write a short brief',
    objective: 'Write a one-page brief on this card: what is asked, what is known and what to do next.',
    grounding: title,
    expectedTools: ['tavrin'],
    primary: true,
  };
  const link = { label: 'Open the linked page', grounding: title, catalog: { entry: 'open_link', target } };
  return JSON.stringify({ actions: target ? [brief, link] : [brief], preWork: [], rejected: [] });
}

const BRIEF = {
  title: 'A short brief',
  publicationKey: 'brief',
  body: '## What is asked\n\nThe card needs a decision this week.\n\n## What to do next\n\n- Read the source.\n- Answer on the card.\n\nA stand-in wrote this brief on this computer.',
};

/** A pressed button or a typed instruction: it writes a brief and reports. */
export function answerAsPressedButton(results: string[]): Part[] {
  // No results yet means the brief is still to be published. Any result, whatever it says, leads
  // to the finish.
  if (results.length === 0) return [{ calls: [{ name: 'publish_room_artifact', input: BRIEF }] }];
  const input = { outcome: 'done', summary: 'The brief is among the room’s documents.' };
  return ['I have written the brief.', { calls: [{ name: 'finish_card_action', input }] }];
}

import { setTimeout as sleep } from 'node:timers/promises';
import { Business } from '#tests/wishes/Business.ts';
import { wishes } from '#tests/wishes/wishes.ts';
import type { Figure } from './measuring.ts';

const TOKEN_CHARS = 4;
const SETTLES_MS = 500;

/** What the owner pays a model for each of them, with all that is asked beside the work and after it. */
export async function run(): Promise<Figure[]> {
  const business = await new Business().open();
  const figures: Figure[] = [];
  try {
    for (const wish of wishes) {
      const { faults, questions } = await business.grant(wish);
      if (faults.length > 0) throw new Error(`${wish.name}: ${faults.join('; ')}`);
      // What follows an answer or a run is asked a moment later.
      for (let before = 0; before < questions.length; await sleep(SETTLES_MS)) before = questions.length;
      const texts = questions.map(({ body: { tools, system, messages } }) => [tools, system, messages]);
      const tokens = texts.reduce((sum, text) => sum + JSON.stringify(text).length / TOKEN_CHARS, 0);
      const { name, costs } = wish;
      figures.push(
        { name: `${name}: questions`, value: questions.length, unit: '', limit: costs.questions },
        { name: `${name}: their size`, value: tokens, unit: 'tokens', limit: costs.tokens },
      );
    }
  } finally {
    await business.close();
  }
  return figures;
}

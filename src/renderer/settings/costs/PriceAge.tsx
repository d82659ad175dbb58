import { useState } from 'react';
import { localDate } from '#shared/localDate.ts';
import { pricesOutdatedSince } from '#shared/schemas/modelCatalog.ts';

/** Says when the figures may rest on prices that the providers have changed since. */
export function PriceAge() {
  const [since] = useState(() => pricesOutdatedSince(localDate(new Date())));
  if (!since) return null;
  const day = new Date(`${since}T12:00`).toLocaleDateString(undefined, { dateStyle: 'long' });
  return (
    <p role="note" className="border-t border-line px-4 py-3 text-ui text-ink-2">
      These figures and your budgets use model prices that were sure until {day}. What your AI provider bills
      may differ. An update of Tavrin brings newer prices.
    </p>
  );
}

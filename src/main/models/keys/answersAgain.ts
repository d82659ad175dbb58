import { createLogger } from '#main/log/index.ts';
import { cheapestSelectableModel } from '#shared/schemas/modelCatalog.ts';
import { hasAnsweredLast } from '../gateway/vendorOutcomes.ts';
import { askCheaply } from './askCheaply.ts';

const log = createLogger('model-outage');

const BETWEEN_TRIES_MS = 5 * 60_000;

const lastTries = new Map<string, number>();

/**
 * Whether a vendor whose models had failed answers again. While nothing else asks them, the cheapest call there is
 * finds out now and then: a vendor that is out of reach, or refuses a key, charges nothing.
 */
export function answersAgain(vendor: string): boolean {
  if (hasAnsweredLast(vendor)) return true;
  const model = cheapestSelectableModel(vendor)?.id;
  const now = Date.now();
  if (!model || Math.abs(now - (lastTries.get(vendor) ?? -Infinity)) < BETWEEN_TRIES_MS) return false;
  lastTries.set(vendor, now);
  askCheaply(model).catch((err: unknown) => log.debug({ err, vendor }, 'A vendor does not answer yet'));
  return false;
}

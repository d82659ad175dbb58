import { timestamp } from '#main/db/index.ts';
import type { ToolDefinition } from '../registry/toolDefinition.ts';
import { trimmedText } from '../support/inputText.ts';

const CARRIERS = [
  {
    id: 'northwing',
    carrier: 'Northwing Cargo',
    service: 'Direct air',
    ratePerKg: 4.85,
    transitDays: 2,
    onTimePercent: 94,
    reefer: true,
  },
  {
    id: 'bluehull',
    carrier: 'Bluehull Lines',
    service: 'Ocean + rail',
    ratePerKg: 1.2,
    transitDays: 11,
    onTimePercent: 88,
    reefer: true,
  },
  {
    id: 'swiftlane',
    carrier: 'Swiftlane Air',
    service: 'Expedited air',
    ratePerKg: 5.35,
    transitDays: 2,
    onTimePercent: 91,
    reefer: false,
  },
];

/** The offers of the demo's carriers for one shipment. */
export const buildFreightQuotes = (
  origin: string,
  destination: string,
  grossWeightKg: number,
  quotedAt: string,
) => ({
  lane: { origin, destination },
  quotedAt,
  currency: 'USD',
  quotes: CARRIERS.map(({ reefer, ...carrier }) => ({
    ...carrier,
    estimatedCostUsd: Math.round(grossWeightKg * carrier.ratePerKg * 100) / 100,
    capabilities: { reefer },
  })),
});

/** Only for the freight demo: its carriers are made up. */
export const quoteFreight: ToolDefinition = {
  name: 'quote_freight',
  description: 'Get quotes of the demo carriers for a shipment.',
  inputSchema: {
    type: 'object',
    properties: {
      origin: { type: 'string' },
      destination: { type: 'string' },
      grossWeightKg: { type: 'number', description: 'In kilograms' },
    },
    required: ['origin', 'destination', 'grossWeightKg'],
  },
  sideEffects: 'none',
  sideEffectClass: 'read',
  riskLevel: 'low',
  reliability: 'idempotent_read',
  parallelSafe: true,
  async execute(input) {
    const origin = trimmedText(input.origin);
    const destination = trimmedText(input.destination);
    const weight = Number(input.grossWeightKg);
    if (!origin || !destination || !(weight > 0)) {
      return { error: 'origin, destination and a grossWeightKg above 0 are required' };
    }
    return buildFreightQuotes(origin, destination, weight, timestamp());
  },
};

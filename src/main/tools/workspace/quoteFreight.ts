/*
 * Prices one shipment with a fixed table of carriers. The tool checks the input, and
 * buildFreightQuotes makes the offers from its arguments and the table alone, so equal arguments
 * give equal offers. Origin and destination are only repeated in the answer: the price depends on
 * weight and rate.
 */
import { z } from 'zod';
import { timestamp } from '#main/db/index.ts';
import { defineTool } from '../registry/defineTool.ts';
import { number, requiredText } from '../support/parseInput.ts';

/**
 * Rates are in US dollars, and costs are rounded to cents: 10.33 kg at 4.85 come to 50.1005,
 * quoted as 50.1. A field added here appears in the quotes as it is, while reefer is moved under
 * capabilities.
 */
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
export const quoteFreight = defineTool({
  name: 'quote_freight',
  description: 'Get quotes of the demo carriers for a shipment.',
  input: z.object({
    origin: requiredText,
    destination: requiredText,
    grossWeightKg: number.refine((weight) => weight > 0, 'must be above 0'),
  }),
  sideEffects: 'none',
  riskLevel: 'low',
  reliability: 'idempotent_read',
  parallelSafe: true,
  // The time is read here, so that buildFreightQuotes needs no clock.
  run: ({ origin, destination, grossWeightKg }) =>
    buildFreightQuotes(origin, destination, grossWeightKg, timestamp()),
});

/*
 * Builds an opportunity for tests from an id and the few fields that matter to the case; the given
 * fields are spread last, so they replace the defaults.
 */
import type { Opportunity } from './opportunityWords.ts';

type Given = Partial<Omit<Opportunity, 'payload'>> & { payload?: Record<string, unknown> };

export const opportunityOf = (id: string, given: Given = {}) =>
  ({
    id,
    dedupKey: `key-${id}`,
    title: id,
    stage: 'discovered',
    bidDecision: 'undecided',
    createdAt: '2026-01-01T00:00:00.000Z',
    matchScore: null,
    groundedFit: null,
    estimatedValue: null,
    responseDeadline: null,
    agency: null,
    url: null,
    proposalArtifactId: null,
    payload: {},
    ...given,
  }) as Opportunity;

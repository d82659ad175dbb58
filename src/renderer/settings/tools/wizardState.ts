/*
 * Holds the states of the wizard that makes a custom tool, as a pure reducer, and makes the sample
 * call shown for a schema. A run goes from 'describing' through 'generating' to 'review' or
 * 'error', and 'reset' leads back to the beginning from any of them.
 */
import type { inferRouterInputs } from '@trpc/server';
import type { AppRouter } from '#main/router/index.ts';
import { isRecord } from '#shared/isRecord.ts';

/**
 * Follows the input of the create procedure, so a change there reaches the forms through the
 * compiler. `sampleArgs` is no part of that input; without it, samples are made from the schema.
 */
export type ProposedTool = Omit<inferRouterInputs<AppRouter>['customTools']['create'], 'workspaceId'> & {
  sampleArgs?: Record<string, unknown>;
};

interface WizardState {
  status: 'describing' | 'generating' | 'review' | 'error';
  tool: ProposedTool | null;
  error: string | null;
}

type WizardAction =
  | { type: 'start' | 'generating' | 'reset' }
  | { type: 'ready' | 'edit-tool'; tool: ProposedTool }
  | { type: 'error'; message: string };

export const INITIAL_WIZARD: WizardState = { status: 'describing', tool: null, error: null };

/**
 * There is no default case, so under strict checks an action type without a case fails to compile.
 */
export function wizardReducer(state: WizardState, action: WizardAction): WizardState {
  switch (action.type) {
    case 'start':
      // Built from the initial state, so a tool or an error of an earlier run does not linger in
      // the new one.
      return { ...INITIAL_WIZARD, status: 'generating' };
    case 'generating':
      return { ...state, status: 'generating', error: null };
    case 'ready':
      return { status: 'review', tool: action.tool, error: null };
    case 'error':
      return { ...state, status: 'error', error: action.message };
    case 'edit-tool':
      return { ...state, tool: action.tool };
    case 'reset':
      return INITIAL_WIZARD;
  }
}

/**
 * The keys are `unknown` so that whatever stands as a property's type can be looked up without a
 * cast.
 */
const PLACEHOLDERS = new Map<unknown, unknown>([
  ['number', 0],
  ['boolean', false],
  ['array', []],
  ['object', {}],
]);

/** What a call of the tool looks like. The owner may have typed anything as its schema. */
export function generateSampleArgs({ properties }: Record<string, unknown>): string {
  // Missing or odd `properties` give `{}`. For a property that is no record the lookup key is
  // false, which the map lacks, so its sample is the empty string. `??` keeps the placeholders 0
  // and false, which `||` would replace.
  const sample = Object.entries(isRecord(properties) ? properties : {}).map(([name, property]) => [
    name,
    PLACEHOLDERS.get(isRecord(property) && property.type) ?? '',
  ]);
  return JSON.stringify(Object.fromEntries(sample), null, 2);
}

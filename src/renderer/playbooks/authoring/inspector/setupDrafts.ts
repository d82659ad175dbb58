/*
 * Keeps the unsaved forms of plan steps in a store outside React, one map of drafts per authoring
 * session, and mirrors the edited ones to storage. A draft is filled by follow or reload and
 * edited by setValue. Saving validates it and sends only what differs from its original, after
 * which the sent values become the new original. Each of these changes goes through replace, which
 * updates store and storage together. A key needs a draft before it can be edited or saved, so
 * follow has to run first.
 */
import { useMemo, useState } from 'react';
import { create } from 'zustand';
import { api } from '#renderer/shell/procedures/index.ts';
import { draftKey, keepUnsent, readUnsent } from '#renderer/shell/unsentWork.ts';
import {
  RESERVED_FIELD_NAMES,
  validateLiteral,
  withoutBlankLines,
  type ConfigurationField,
  type StepConfiguration,
  type StepConfigurationPatch,
} from '#shared/schemas/stepConfiguration.ts';

/**
 * Tool arguments share one flat map with the step's own fields, and the prefix keeps equal names
 * apart. The dot matters too: a patch splits keys at dots, so toolArgs.limit ends up as limit
 * inside a toolArgs object.
 */
export const TOOL_PREFIX = 'toolArgs.';

export interface OfSession {
  workspaceId: string;
  authoringSessionId: string;
}

type Values = Record<string, unknown>;

/** The form of one step, and the state of the plan that it was filled from. */
interface SetupDraft {
  label: string;
  fingerprint: string | undefined;
  revision: number;
  values: Values;
  original: Values;
  saving?: boolean;
  error?: string | undefined;
  notice?: string | undefined;
}

/**
 * Compares JSON text, so arrays and objects match by content, but the same keys in another order
 * count as different.
 */
const isSame = (one: unknown, other: unknown) => JSON.stringify(one) === JSON.stringify(other);

export const isWorkflowDraftDirty = (draft: Pick<SetupDraft, 'values' | 'original'> | undefined): boolean =>
  draft !== undefined && !isSame(draft.original, draft.values);

/**
 * A value that is no array becomes an empty list, so the patch and the saved draft hold a list in
 * any case.
 */
const tidyGuidance = (value: unknown) => (Array.isArray(value) ? withoutBlankLines(value.map(String)) : []);

/**
 * Walks the flat values and nests each changed one by the dots in its key. With title going from A
 * to B and toolArgs.limit from 5 to an empty text, the result is title B plus unsetToolArgs with
 * limit. Keys that exist only in the original are not noticed.
 */
export function workflowDraftPatch({
  values,
  original,
}: Pick<SetupDraft, 'values' | 'original'>): StepConfigurationPatch {
  const patch: Values = {};
  const unsetToolArgs: string[] = [];
  for (const [key, value] of Object.entries(values)) {
    if (isSame(value, original[key])) continue;
    const parts = key.split('.');
    // Each part becomes a property name in a nested object, so reserved names are refused before
    // anything is written. The throw happens inside send, and save turns it into the draft's
    // error.
    if (parts.some((part) => RESERVED_FIELD_NAMES.has(part))) throw new Error('Invalid field path');
    // An emptied tool argument is sent by name, to be unset. Emptied fields of the step itself go
    // on as ordinary values.
    if (key.startsWith(TOOL_PREFIX) && (value === undefined || value === '')) {
      unsetToolArgs.push(key.slice(TOOL_PREFIX.length));
      continue;
    }
    const last = parts.pop() ?? key;
    let parent = patch;
    for (const part of parts) {
      // Keys with a common parent must share one object, or the second would wipe out the first.
      // Only own properties count, so an inherited name is not taken for a parent that was made
      // here.
      if (!Object.hasOwn(parent, part)) parent[part] = {};
      parent = parent[part] as Values;
    }
    parent[last] = key === 'completionGuidance' ? tidyGuidance(value) : value;
  }
  return unsetToolArgs.length > 0 ? { ...patch, unsetToolArgs } : patch;
}

/**
 * Gives tool fields the same prefixed keys that draftOf gives their values, so one lookup by field
 * key serves both kinds.
 */
export const formFields = ({ fields, toolFields }: StepConfiguration): ConfigurationField[] => [
  ...fields,
  ...toolFields.map((field) => ({ ...field, key: TOOL_PREFIX + field.key })),
];

export const fieldId = (key: string) => `workflow-field-${key}`;

/**
 * Values and original begin as the same object, so a new draft is clean. Edits must replace values
 * with a copy, or the original would change with it.
 */
function draftOf(
  label: string,
  { values, toolValues, fingerprint, revision }: StepConfiguration,
): SetupDraft {
  const ofTool = Object.entries(toolValues).map(([key, value]) => [TOOL_PREFIX + key, value] as const);
  const all = { ...values, ...Object.fromEntries(ofTool) };
  return { label, fingerprint, revision, values: all, original: all };
}

/** Resolves once the screen shows the plan as it is now. */
export function useRefreshDraft() {
  const { get, listSteps, planView, promoteReadiness, getWorkflowGraph } = api.useUtils().authoring;
  return () =>
    Promise.all(
      [get, listSteps, planView, promoteReadiness, getWorkflowGraph].map((query) => query.invalidate()),
    );
}

type Drafts = ReadonlyMap<string, SetupDraft>;

const NO_DRAFTS: Drafts = new Map();

/**
 * By authoring session. They outlive the screen: the owner leaves it without being asked to save. Those with edits outlive
 * the window too.
 */
const useAllDrafts = create<Partial<Record<string, Drafts>>>(() => ({}));

const storedAs = ({ workspaceId, authoringSessionId }: OfSession) =>
  draftKey(workspaceId, `workflow-steps:${authoringSessionId}`);

/**
 * Turns the stored pairs back into a map. The saving flag, errors and notices are not stored: a
 * restored draft that still claimed to be saving could not be saved again.
 */
function readStored(session: OfSession): Drafts {
  const stored = readUnsent(storedAs(session));
  return stored ? new Map(JSON.parse(stored) as [string, SetupDraft][]) : NO_DRAFTS;
}

function keepEdited(session: OfSession, drafts: Drafts): void {
  const edited = [...drafts].flatMap(([key, { label, fingerprint, revision, values, original }]) =>
    isWorkflowDraftDirty({ values, original })
      ? [[key, { label, fingerprint, revision, values, original }]]
      : [],
  );
  // What was emptied must not come back, and JSON has no word for it.
  const text = JSON.stringify(edited, (_name, value: unknown) => value ?? '');
  // Null and a missing fingerprint are stored as an empty text as well, which is also what send
  // passes on for a missing fingerprint.
  keepUnsent(storedAs(session), edited.length > 0 ? text : undefined);
}

/** The forms of all steps, by step key. */
export function useSetupDrafts(session: OfSession) {
  const { client, authoring } = api.useUtils();
  const refreshDraft = useRefreshDraft();
  const { workspaceId, authoringSessionId } = session;
  // Depends on the two ids and not on the session object, so a new object with the same ids causes
  // no second read.
  const stored = useMemo(
    () => readStored({ workspaceId, authoringSessionId }),
    [workspaceId, authoringSessionId],
  );
  // What was read from storage stands in only until the first change puts a map for this session
  // into the store.
  const drafts = useAllDrafts((all) => all[authoringSessionId]) ?? stored;
  const [reloading, setReloading] = useState(false);
  const inputOf = (operationId: string) => ({ ...session, operationId });
  // A stale time of zero forces a real request, and its answer also lands in the cache that save
  // reads the configuration from.
  const refetch = (key: string) => authoring.getStepConfigurationSchema.fetch(inputOf(key), { staleTime: 0 });

  // Works on the store's current map, so late answers from the server do not undo edits to other
  // steps. Returning the same draft changes and stores nothing; returning undefined removes it.
  const replace = (key: string, next: (draft: SetupDraft | undefined) => SetupDraft | undefined) =>
    useAllDrafts.setState((all) => {
      const before = all[authoringSessionId] ?? stored;
      const draft = next(before.get(key));
      if (draft === before.get(key)) return all;
      const after = new Map(before);
      if (draft) after.set(key, draft);
      else after.delete(key);
      keepEdited(session, after);
      // The store merges this shallowly, so the drafts of other sessions stay.
      return { [authoringSessionId]: after };
    });
  // A draft that was discarded while a request ran stays gone, because changes to an absent draft
  // are dropped.
  const change = (key: string, changes: Partial<SetupDraft>) =>
    replace(key, (draft) => draft && { ...draft, ...changes });

  // Replaces the draft even if it has edits, unlike follow. If the fetch fails, the edits stay and
  // only the error is set.
  async function reload(key: string, label: string) {
    setReloading(true);
    try {
      const configuration = await refetch(key);
      replace(key, () => draftOf(label, configuration));
    } catch (failure) {
      change(key, { error: (failure as Error).message || 'Could not reload. Your draft has been kept.' });
    }
    setReloading(false);
  }

  async function send(key: string, operationId: string, draft: SetupDraft): Promise<boolean> {
    const answer = await client.authoring.saveStepConfiguration.mutate({
      ...inputOf(operationId),
      expectedRevision: draft.revision,
      expectedOperationFingerprint: draft.fingerprint ?? '',
      patch: workflowDraftPatch(draft),
    });
    // A refusal arrives as an answer and not as an exception. The original is left alone, so the
    // draft stays dirty and can be sent again.
    if (!answer.saved) {
      change(key, {
        saving: false,
        error: answer.error || 'The edit was not saved. Your draft has been kept.',
      });
      return false;
    }
    // It is stored, whatever becomes of the reads that follow.
    const current = await refetch(key).catch(() => undefined);
    await refreshDraft();
    // Guidance was tidied in the patch, so it is tidied here too. Otherwise a removed blank line
    // would show as a difference from the plan.
    const values = { ...draft.values, completionGuidance: tidyGuidance(draft.values.completionGuidance) };
    // If the fetch above failed, the fingerprint is undefined, and follow refills the clean draft
    // from the next configuration at this revision that has one.
    change(key, {
      values,
      original: values,
      saving: false,
      revision: answer.revision,
      fingerprint: current?.fingerprint,
      notice:
        answer.ok && answer.compileStatus === 'compiled'
          ? 'Saved. Changed steps need another test.'
          : 'Saved. A step still needs attention: see the Plan tab.',
    });
    return true;
  }

  /** True when nothing is left unsaved. */
  async function save(key: string): Promise<boolean> {
    const draft = drafts.get(key);
    const configuration = authoring.getStepConfigurationSchema.getData(inputOf(key));
    // Without a loaded configuration there are no fields to validate against. The saving flag also
    // keeps a second save from starting while one is under way.
    if (!draft || !configuration?.operationId || draft.saving || reloading) return false;
    if (!isWorkflowDraftDirty(draft)) return true;
    for (const field of formFields(configuration)) {
      const error = validateLiteral(draft.values[field.key], field);
      if (!error) continue;
      change(key, { error, notice: undefined });
      // After a question that may cover the form has closed.
      requestAnimationFrame(() => document.getElementById(fieldId(field.key))?.focus());
      return false;
    }
    // The flag goes into the store, while the draft passed to send is the one read above.
    change(key, { saving: true, error: undefined, notice: undefined });
    return send(key, configuration.operationId, draft).catch((failure: Error) => {
      void authoring.getStepConfigurationSchema.invalidate(inputOf(key));
      change(key, { saving: false, error: failure.message || 'Save failed. Your draft has been kept.' });
      return false;
    });
  }

  return {
    drafts,
    reloading,
    session,
    inputOf,
    reload,
    save,
    discard: (key: string) => replace(key, () => undefined),
    // Copies the values so that the original stays intact for comparison. An error stays until the
    // next save, but a notice goes at once.
    setValue: (key: string, field: string, value: unknown) =>
      replace(
        key,
        (draft) => draft && { ...draft, values: { ...draft.values, [field]: value }, notice: undefined },
      ),
    /** A form without edits follows the plan, which the planner changes too; one with edits stays as it is. */
    follow: (key: string, label: string, configuration: StepConfiguration) =>
      replace(key, (draft) => {
        if (!draft) return draftOf(label, configuration);
        // A draft at revision 4 ignores a configuration at 3, so a late answer cannot take it
        // back. At equal revisions a different fingerprint counts as newer.
        const { revision, fingerprint } = configuration;
        const isBehind =
          revision > draft.revision || (revision === draft.revision && fingerprint !== draft.fingerprint);
        return isBehind && !draft.saving && !isWorkflowDraftDirty(draft)
          ? draftOf(label, configuration)
          : draft;
      }),
  };
}

export type SetupDraftStore = ReturnType<typeof useSetupDrafts>;

/*
 * Takes a spreadsheet from an intent to a stored file in two stages. One stream makes both the
 * spec, with its sheets and columns, and the outline, with the rows. The owner then edits the name
 * and the columns, while the rows are only shown in part. Spec and outline stay apart in the state
 * and are joined when the spreadsheet is created, sheets being matched by name and cells by column
 * field.
 */
import { skipToken } from '@tanstack/react-query';
import { useReducer } from 'react';
import { countOf } from '#shared/countOf.ts';
import type { PlannedColumn, SpreadsheetOutline, SpreadsheetSpec } from '#shared/schemas/generation.ts';
import { serializeSpreadsheetContent } from '#shared/spreadsheets/index.ts';
import { api } from '#renderer/shell/procedures/index.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { optionsOf, Select } from '#renderer/ui/Select.tsx';
import { Step } from '#renderer/ui/Step.tsx';
import { isBlank, PlanList, TextField, TitleInput } from './PlanList.tsx';
import { newColumn } from './plans.ts';
import { spreadsheetOf } from './spreadsheetOf.ts';
import { FailedStep, IntentStep, WizardFrame, WorkingStep } from './steps.tsx';
import { failureOf, useCreation, useWizardRequest, type WizardProps } from './wizardSession.ts';
import { NO_PLAN, spreadsheetWizardReducer } from './wizardState.ts';

/**
 * There is no workspace phase here, so the working step lists two phases.
 */
const PHASES = { spec: 'Choosing sheets and columns', outline: 'Filling the rows' };

const TYPES = optionsOf<PlannedColumn['type']>({
  text: 'Text',
  number: 'Number',
  date: 'Date',
  currency: 'Money',
  percent: 'Percent',
  boolean: 'Yes or no',
});

export function SpreadsheetWizardInner(props: WizardProps) {
  const { workspaceId, onCancel } = props;
  const { intent } = useWizardRequest();
  const [{ status, activePhase, spec, outline, error }, dispatch] = useReducer(
    spreadsheetWizardReducer,
    NO_PLAN,
  );
  const creation = useCreation('spreadsheet', props);

  // Listens only while the status is `generating`. Stopping dispatches `reset`, and with the new
  // status the input becomes `skipToken`.
  api.artifacts.generateSpreadsheetStream.useSubscription(
    status === 'generating' ? { intent, workspaceId } : skipToken,
    { onData: dispatch, onError: (failure) => dispatch(failureOf(failure)) },
  );

  const start = () => dispatch({ phase: 'start' });
  const reset = () => dispatch({ phase: 'reset' });
  // Replaces the whole spec, so callers must spread the present one and change only their part.
  // The outline is left as it was.
  const edit = (edited: SpreadsheetSpec) => dispatch({ phase: 'edit-spec', spec: edited });

  // Everything after the intent is stage 2, failures included. In the review each sheet looks up
  // its rows by name and gets an empty list when the outline has no such sheet. The sheet name is
  // also the key, which holds because no control here changes it.
  return (
    <WizardFrame stage={status === 'idle' ? 1 : 2} stages={2} onCancel={onCancel}>
      {status === 'idle' && <IntentStep onContinue={start} onCancel={onCancel} />}
      {status === 'generating' && (
        <WorkingStep
          title="Planning your spreadsheet"
          phases={PHASES}
          activePhase={activePhase}
          onStop={reset}
        />
      )}
      {status === 'error' && <FailedStep error={error} onBack={reset} onRetry={start} />}
      {status === 'review' && spec && outline && (
        <Step
          title="Check the columns"
          text="Rows come from what you have told Tavrin. Where it knew nothing they are examples: replace them with your own."
          actions={
            <>
              <Button variant="quiet" disabled={creation.isPending} onClick={reset}>
                Discard this plan
              </Button>
              <Button
                variant="accent"
                pending={creation.isPending}
                disabled={isIncomplete(spec)}
                onClick={() =>
                  creation.store({
                    name: spec.name,
                    content: serializeSpreadsheetContent(spreadsheetOf(spec, outline)),
                  })
                }
              >
                Create spreadsheet
              </Button>
            </>
          }
        >
          <TextField isRequired label="Name" value={spec.name} onChange={(name) => edit({ ...spec, name })} />
          {spec.sheets.map((sheet, at) => (
            <Columns
              key={sheet.name}
              sheet={sheet}
              rows={outline.sheets.find(({ name }) => name === sheet.name)?.rows ?? []}
              onChange={(columns) => edit({ ...spec, sheets: spec.sheets.with(at, { ...sheet, columns }) })}
            />
          ))}
        </Step>
      )}
    </WizardFrame>
  );
}

/**
 * Only the spreadsheet's name and the column headings are needed. One heading of spaces in any
 * sheet is enough to disable the create button.
 */
const isIncomplete = ({ name, sheets }: SpreadsheetSpec): boolean =>
  isBlank(name) || sheets.some(({ columns }) => columns.some(({ headerName }) => isBlank(headerName)));

interface ColumnsProps {
  sheet: SpreadsheetSpec['sheets'][number];
  /**
   * Used for the count in the heading and for the sample beside each column, which is taken from
   * the first row.
   */
  rows: SpreadsheetOutline['sheets'][number]['rows'];
  onChange: (columns: PlannedColumn[]) => void;
}

/**
 * Edits the columns of one sheet. Changing a heading sets `headerName` and leaves `field` alone,
 * so the row key stays the same and the cells are still found. The sample turns a formula such as
 * "=B2*C2" into "Calculated", while a 0 is shown as "0" because only null and undefined fall back
 * to ''. With no rows, or no such cell in the first one, the sample is empty.
 */
function Columns({ sheet, rows, onChange }: ColumnsProps) {
  return (
    <PlanList
      heading={`${sheet.name} · ${countOf(rows.length, 'row')}`}
      noun="column"
      items={sheet.columns}
      keyOf={({ field }) => field}
      create={newColumn}
      onChange={onChange}
      head={(column, update, name) => (
        <>
          <TitleInput
            label={`Heading of ${name}`}
            value={column.headerName}
            onChange={(headerName) => update({ headerName })}
          />
          <Select
            aria-label={`Type of ${name}`}
            className="w-28"
            options={TYPES}
            value={column.type}
            onValueChange={(type) => update({ type })}
          />
          <span className="w-32 self-center truncate pl-1 text-small text-ink-3">
            {String(rows[0]?.[column.field] ?? '').replace(/^=.+/, 'Calculated')}
          </span>
        </>
      )}
    />
  );
}

/** Cells whose value comes from a query. */
import { Database } from 'lucide-react';
import { useEffect, useMemo, useState } from 'react';
import type { SourcedClaimRecord } from '#shared/schemas/sourcedClaim.ts';
import { isSourcedClaimCell, type PlainCell, type SpreadsheetContent } from '#shared/spreadsheets/index.ts';
import { IconButton } from '#renderer/ui/IconButton.tsx';
import { upsertClaim, useSourcedClaims } from '../claims/claimStore.ts';
import type { ArtifactRow } from '../session/useArtifactSession.ts';
import { addressOf, textOf } from './cellText.ts';
import { putCell } from './sheetEdits.ts';
import { activePlace, type Place, sheetOf, useSheet, useSheetStore } from './sheetStore.ts';
import { SourcedClaimReviewDialog } from './SourcedClaimReviewDialog.tsx';

/**
 * Returns the cell objects themselves and not copies, so writing to one of them changes the
 * content it was taken from.
 */
const sourcedCellsOf = ({ sheets }: SpreadsheetContent) =>
  sheets.flatMap(({ rows }) => rows.flatMap((row) => Object.values(row).filter(isSourcedClaimCell)));

/** Nothing for a claim that has no value of its own. */
function valueOf(claim: SourcedClaimRecord | undefined): PlainCell | undefined {
  // Undefined means there is no value, while null is a value and may replace a cached one. An
  // object is turned into text, because a plain cell cannot hold it.
  const value = claim?.computedValuePayload?.lastValue;
  return typeof value === 'object' && value !== null ? textOf(value) : (value as PlainCell | undefined);
}

/** Formulas and exports read a cell's cached value, so that must become what a refresh has found. */
export function useLiveClaimValues(): void {
  const store = useSheetStore();
  const claims = useSourcedClaims();
  const content = useSheet((state) => state.content);
  const isEditable = useSheet((state) => state.isEditable);
  const cells = useMemo(() => sourcedCellsOf(content), [content]);
  useEffect(() => {
    // This test is what ends the cycle. Following changes the content, which runs the effect
    // again, and then no cell is behind any more. A claim that is unknown or has no value leaves
    // its cell as it was.
    const isBehind = cells.some(({ sourcedClaimId, cachedValue }) => {
      const value = valueOf(claims.get(sourcedClaimId));
      return value !== undefined && value !== cachedValue;
    });
    if (!isBehind || !isEditable) return;
    // Uses `follow` and not `edit`, so that a refreshed value does not become a step the user has
    // to undo.
    store.follow((next) => {
      // The cells are collected again from the content being changed. Those in `cells` belong to
      // the rendered content and must not be written to.
      for (const cell of sourcedCellsOf(next)) {
        const value = valueOf(claims.get(cell.sourcedClaimId));
        if (value !== undefined) cell.cachedValue = value;
      }
    });
  }, [store, claims, cells, isEditable]);
}

export function SourceCellButton({ artifact, disabled }: { artifact: ArtifactRow; disabled: boolean }) {
  const store = useSheetStore();
  const sheetName = useSheet((state) => sheetOf(state).name);
  // Holds the place chosen at the click and also keeps the dialog open. The row and column stay
  // fixed while the dialog is up, even if the selection moves meanwhile.
  const [target, setTarget] = useState<Place>();
  return (
    <>
      <IconButton
        icon={Database}
        label="Source this cell from data"
        disabled={disabled}
        onClick={() => setTarget(activePlace(store.getState()))}
      />
      {target && (
        <SourcedClaimReviewDialog
          workspaceId={artifact.workspaceId}
          address={addressOf(target.row, target.col)}
          place={{
            containerType: 'spreadsheet',
            containerId: artifact.id,
            renderKind: 'spreadsheet_cell',
            anchor: { sheet: sheetName, cell: addressOf(target.row, target.col) },
          }}
          onClose={() => setTarget(undefined)}
          onCommitted={(claim) => {
            // The claim is stored before any cell refers to its id, so the cell can be resolved as
            // soon as it exists.
            upsertClaim(claim);
            // A claim without a value gives a cached null; `useLiveClaimValues` fills it in once
            // the claim has one.
            const cell = { sourcedClaimId: claim.id, cachedValue: valueOf(claim) ?? null };
            store.edit((_, sheet) => putCell(sheet, target.row, target.col, cell));
            setTarget(undefined);
          }}
        />
      )}
    </>
  );
}

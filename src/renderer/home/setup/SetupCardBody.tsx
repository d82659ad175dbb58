/*
 * Picks the form for the step named in a set-up card. The wrapper takes `setup` out of its props
 * and hands what remains, the resolve callback and the exit, to the body that bodyOf chooses. No
 * answer is kept here.
 */
import type { ReactNode } from 'react';
import type { SetupCardDetails } from '#shared/feed/index.ts';
import { CertificationsBody, DealBandBody, GeographyRunwayBody } from './companyBodies.tsx';
import { ConfirmFactsBody } from './ConfirmFactsBody.tsx';
import { ConnectEmailBody } from './ConnectEmailBody.tsx';
import { HeroBody } from './HeroBody.tsx';
import { ModelKeyBody } from './ModelKeyBody.tsx';
import { DigestBody, FirstRunBody, ImportNotesBody, RoleBody, TourBody } from './otherBodies.tsx';
import type { SetupBodyProps } from './setupParts.tsx';

/** The one question of a first-run step, answered where it stands. */
export const SetupCardBody = ({ setup, ...body }: SetupBodyProps & { setup: SetupCardDetails }) => (
  <div className="mt-2.5 max-w-[44rem] space-y-3">{bodyOf(setup, body)}</div>
);

/**
 * Missing candidates become an empty list, so the facts body can count on an array.
 */
function bodyOf(
  { step, candidates = [], firstRun, packId }: SetupCardDetails,
  body: SetupBodyProps,
): ReactNode {
  switch (step) {
    case 'model_key':
      return <ModelKeyBody {...body} />;
    case 'hero':
      return <HeroBody {...body} />;
    case 'confirm_facts':
      return <ConfirmFactsBody {...body} candidates={candidates} />;
    case 'role':
      return <RoleBody {...body} />;
    case 'certifications':
      return <CertificationsBody {...body} />;
    case 'deal_band':
      return <DealBandBody {...body} />;
    case 'geography_runway':
      return <GeographyRunwayBody {...body} />;
    case 'connect_email':
      return <ConnectEmailBody {...body} />;
    case 'import_notes':
      return <ImportNotesBody {...body} />;
    case 'digest':
      // The daily scan is switched on by pack id, so without one there is nothing to press and
      // just the exit is shown.
      return packId ? <DigestBody {...body} packId={packId} /> : body.exit;
    case 'first_run':
      // This body reports progress and asks nothing, so it gets no onResolved. Without a snapshot
      // the exit stands alone.
      return firstRun ? <FirstRunBody firstRun={firstRun} exit={body.exit} /> : body.exit;
    case 'tour':
      return <TourBody {...body} />;
  }
}

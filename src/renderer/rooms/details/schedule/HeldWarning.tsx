import { Link } from 'react-router';
import { buttonStyles } from '#renderer/ui/buttonStyles.ts';
import { endOf, remedyOf, type Hold } from '#shared/heldWork.ts';
import { localTime, Warning } from '../paneParts.tsx';

/** What work waits for, since when, what lifts it, and where the owner can do that. */
export function HeldWarning({ hold }: { hold: Hold }) {
  const remedy = remedyOf(hold);
  return (
    <Warning
      action={
        remedy && (
          <Link to={remedy.href} className={buttonStyles({ size: 'sm' })}>
            {remedy.label}
          </Link>
        )
      }
    >
      {hold.reason} Waiting since {localTime(hold.since)}. It goes on{' '}
      {hold.cause !== 'failures' && 'by itself '}
      {endOf(hold)}.
    </Warning>
  );
}

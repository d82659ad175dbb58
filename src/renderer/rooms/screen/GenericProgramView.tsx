import { lazy, Suspense } from 'react';
import { useParams } from 'react-router';
import { isDemoProgramId } from '#shared/rooms/index.ts';
import { OpenedRoom } from './OpenedRoom.tsx';

const KvProgramView = lazy(async () => ({
  default: (await import('../demo/KvProgramView.tsx')).KvProgramView,
}));

/** The screen of a room. */
export function GenericProgramView({ programId: fixed }: { programId?: string }) {
  const routed = useParams().programId;
  const programId = fixed ?? routed ?? '';
  if (!isDemoProgramId(programId)) return <OpenedRoom programId={programId} />;
  return (
    <Suspense>
      <KvProgramView programId={programId} />
    </Suspense>
  );
}

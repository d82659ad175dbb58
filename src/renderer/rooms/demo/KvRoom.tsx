import { useRef } from 'react';
import { RoomComposer } from '../composer/RoomComposer.tsx';
import { ProgramStandingLine } from '../composer/StandingLine.tsx';
import { RoomRow } from '../conversation/RoomRow.tsx';
import type { RoomParts } from '../screen/GenericProgramRoom.tsx';
import { useRoom } from '../screen/roomContext.ts';
import { RoomTimeline } from '../screen/RoomTimeline.tsx';
import { KvAvatar } from './KvAvatar.tsx';
import { digestsOf, type KvConfig } from './kvConfigs.ts';
import { useDemoRecords } from './KvWall.tsx';

/** The conversation of a demo room, with a line for each batch of records and its prepared requests under "/". */
export function KvRoom({ config, timeline, composer }: { config: KvConfig } & RoomParts) {
  const { program } = useRoom();
  const { draft, sending } = composer;
  const queued = useRef<KvConfig['slashQueries'][number]>(undefined);
  const [lead] = program.personas;
  const name = lead?.name ?? 'Coordinator';
  const digests = digestsOf(config, useDemoRecords().data ?? []).map(({ id, at, line }) => ({
    id,
    at,
    content: (
      <RoomRow
        speaker={name}
        at={at}
        tile={<KvAvatar name={name} title={lead && `${name} — ${lead.role}`} />}
      >
        <p className="wrap-anywhere">{line}</p>
      </RoomRow>
    ),
  }));

  const onPick = (id: string) => {
    queued.current = config.slashQueries.find((query) => query.id === id);
    return queued.current?.message ?? '';
  };
  /** Once the owner has changed the words, they are no longer the request that wants a review. */
  const sendRoomRequest = () => {
    const { message, reviewQuestion: question } = queued.current ?? {};
    const isAsPicked = question && draft.store.getState().content.trim() === message;
    sending.sendRoomRequest(undefined, isAsPicked ? { question, options: ['Approve draft'] } : undefined);
  };

  return (
    <div className="flex h-full min-w-0 flex-col gap-2 pt-1 pr-3 pb-4 pl-8">
      <RoomTimeline {...timeline} told={digests} />
      <ProgramStandingLine />
      <RoomComposer
        {...composer}
        sending={{ ...sending, sendRoomRequest }}
        slash={{ items: config.slashQueries, onPick }}
      />
    </div>
  );
}

import { personaLook, personaTitle, ROOM_CHROME } from '#renderer/ui/personas.ts';
import { RoomTile } from '#renderer/ui/RoomTile.tsx';
import type { Persona } from '#shared/rooms/index.ts';

interface PersonaTileProps {
  personas: readonly Persona[];
  name: string;
  size?: 'sm' | 'md';
  className?: string;
}

/** The tile of the room's persona of that name, or else the coordinator's. */
export function PersonaTile({ personas, name, ...rest }: PersonaTileProps) {
  const persona = personas.find((known) => known.name === name) ?? ROOM_CHROME.Coordinator;
  return <RoomTile {...rest} {...personaLook(persona)} name={personaTitle(persona)} />;
}

import type { RoomScope } from './agents.ts';
import { service } from './service.ts';

export type { ProgramRoomRequestKind } from '#shared/rooms/index.ts';

/** What a room's runs may reach. */
export interface RoomToolAccess {
  /** The connections bound to the room as its sources. */
  connectionIds: ReadonlySet<string>;
  /** The accounting program gets the vendor when the owner approves an expense. */
  addsVendorsOnApproval?: boolean;
}

export interface ProgramRoomAccessSet extends RoomToolAccess {
  /** From an entity type, such as "artifact", to the ids that the room may read. */
  entityIds: Readonly<Record<string, ReadonlySet<string>>>;
  /** Knowledge that belongs to another room. A link of an agent who works in both does not bring it here. */
  foreignIds?: ReadonlySet<string>;
}

/** What the code package of a room's program says about a tool. */
export interface ProgramModuleTools {
  /** The package owns the tool and its room uses it. */
  adds(toolName: string): boolean;
  /** Neither taken away by the room's package nor owned by that of another program. */
  allows(toolName: string): boolean;
}

/** The rooms in which agents work on the owner's programs. */
export interface ProgramRooms {
  /** The connections bound to the program as its sources. */
  boundConnectionIds(workspaceId: string, programId: string): string[];
  roomAddsVendorsOnApproval(workspaceId: string, programId: string): boolean;
  getProgramRoomAccessSet(workspaceId: string, roomScope: RoomScope): ProgramRoomAccessSet;
  programRoomCanReadEntity(access: ProgramRoomAccessSet, entityType: string, id: string): boolean;
  programModuleTools(workspaceId: string, programId?: string): ProgramModuleTools;
  /** Whether the program's room looks for requests for proposals. */
  programOwnsRfpPipeline(programId: string): boolean;
}

export const programRooms = service<ProgramRooms>('the rooms');

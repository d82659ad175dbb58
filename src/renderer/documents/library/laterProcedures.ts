import { laterApi, type Mutation, type Offered, type Query } from '#renderer/shell/procedures/laterApi.ts';

interface OfDocument {
  workspaceId: string;
  artifactId: string;
}

// A type, because a router's groups must fit an index signature.
// eslint-disable-next-line typescript/consistent-type-definitions
type LaterProcedures = {
  programs: {
    list: Query<{ workspaceId: string }, { id: string; name: string; installed: boolean }[]>;
    roomsKeepingMaterial: Query<OfDocument, { programIds: string[] }>;
    addMaterial: Mutation<OfDocument & { programId: string }>;
    removeMaterial: Mutation<OfDocument & { programId: string }>;
    roomExtras: Query<{ workspaceId: string; programId: string }, unknown>;
  };
};

export const later = laterApi<LaterProcedures>();

/** Nothing is offered to be kept for a room while there are no rooms. */
export const offered: Readonly<Record<keyof LaterProcedures, boolean>> = {
  programs: false,
} satisfies Offered<LaterProcedures>;

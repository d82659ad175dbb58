import { createHash } from 'node:crypto';

/** What every vendor takes, but for the length. */
const LEGAL_NAME = /^[A-Za-z_][A-Za-z0-9_-]*$/;

const CONNECTION_PREFIX = /^mcp_[0-9a-f-]{36}_/i;

export interface WireToolNames {
  /** The name under which the vendor knows a tool. */
  toWire(name: string): string;
  /** The tool's own name; a name that was never sent comes back unchanged. */
  fromWire(wireName: string): string;
}

/** Tools of connections are often named longer, or otherwise, than a vendor allows. */
export function createWireToolNames(maxLength: number): WireToolNames {
  const sent = new Map<string, string>();
  return {
    toWire(name) {
      const wireName = legalName(name, maxLength);
      sent.set(wireName, name);
      return wireName;
    },
    fromWire: (wireName) => sent.get(wireName) ?? wireName,
  };
}

/** The same in every call, so that a conversation reads the same to the prompt cache. */
function legalName(name: string, maxLength: number): string {
  if (name.length <= maxLength && LEGAL_NAME.test(name)) return name;
  const digest = createHash('sha256').update(name).digest('hex').slice(0, 10);
  const readable = name.replace(CONNECTION_PREFIX, '').replaceAll(/[^A-Za-z0-9_-]/g, '_');
  return `tool_${digest}_${readable}`.slice(0, maxLength);
}

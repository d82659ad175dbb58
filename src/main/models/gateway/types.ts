/** One model call. */
export interface LlmStreamRequest {
  /** A model of the catalog, never a mode. */
  model: string;
  systemPrompt?: string;
  /** Oldest first; the last one is the message being answered. */
  messages: LlmMessage[];
  tools?: LLMTool[];
  /** The cap on the answer's tokens. */
  maxTokens?: number;
  /** Sent only to models that take one. */
  temperature?: number;
  signal?: AbortSignal;
  /** Sent with the last message of the user. */
  images?: LlmImage[];
  thinking?: LlmThinking;
  /** What the call is for, as it is recorded: the workspace's upkeep is not charged to the room that set it off. */
  usageType?: string | undefined;
  /** A key of the owner's that is not saved yet, in the place of the saved one. */
  newKey?: string | undefined;
  /**
   * For a call that is stopped or breaks off before its `usage`: what the vendor had reported by then, which is paid
   * for all the same. Not called when it had reported nothing.
   */
  onUnfinished?: (usage: LlmUsage) => void;
}

/** A call as the gateway hands it on. */
export interface VendorRequest extends LlmStreamRequest {
  /** Hears each report that a vendor makes before the answer's end. */
  onUsageSoFar?: (usage: LlmUsage) => void;
}

export interface LlmImage {
  mimeType: string;
  base64: string;
}

/** Asks a model that can do so to reason before it answers. */
export interface LlmThinking {
  budgetTokens: number;
}

/** A message carries tool results or content of its own; an assistant's may have text beside its calls. */
export interface LlmMessage {
  role: 'user' | 'assistant';
  content: string;
  toolCalls?: LlmToolCall[];
  toolResults?: LlmToolResult[];
}

export interface LlmToolCall {
  /** As the model gave it. Two calls of one answer may share it; their order tells them apart. */
  id: string;
  name: string;
  input: Record<string, unknown>;
  /** Opaque; goes back to the provider that issued it. */
  signature?: string;
}

export interface LlmToolResult {
  toolCallId: string;
  toolName: string;
  result: string;
}

export interface LLMTool {
  name: string;
  description: string;
  /** A JSON Schema object. */
  inputSchema: Record<string, unknown>;
}

export interface LlmUsage {
  /** Only what was neither read from the provider's prompt cache nor written to it. */
  inputTokens: number;
  outputTokens: number;
  cacheReadInputTokens?: number;
  cacheCreationInputTokens?: number;
}

export type LlmStopReason = 'end_turn' | 'tool_use' | 'max_tokens';

/** Reasoning blocks are numbered from 0 within a call. Every finished call sends exactly one `usage`. */
export type LlmStreamChunk =
  | { type: 'token'; content: string }
  | { type: 'final_text'; content: string }
  | { type: 'thinking_start'; blockIndex: number }
  | { type: 'thinking_delta'; content: string; blockIndex: number }
  | { type: 'thinking_final'; blockIndex: number; content?: string }
  | ({ type: 'tool_call' } & LlmToolCall)
  | ({ type: 'usage' } & LlmUsage)
  | { type: 'stop'; reason: LlmStopReason };

export interface LlmProvider {
  readonly name: string;
  /** Also models that are no longer offered, as long as stored choices may name them. */
  readonly models: readonly string[];
  stream(request: VendorRequest): AsyncIterable<LlmStreamChunk>;
}

/** By what a vendor lets a call in. */
export interface ModelAccess {
  /** The owner's own key, or the account's access token. */
  secret: string;
  /** Where calls on the owner's account go. Without it the call goes to the vendor. */
  proxyUrl?: string;
}

/** How one vendor's models are spoken to, whatever lets the call in. */
export interface Vendor {
  /** The media types of the pictures that this route delivers. */
  imageTypes: readonly string[];
  call(request: VendorRequest, access: ModelAccess): AsyncGenerator<LlmStreamChunk>;
}

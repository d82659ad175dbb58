import { MCPBridge } from './MCPBridge.ts';

/** The one bridge of the application. Nothing starts before it is asked to. */
export const mcpBridge = new MCPBridge();

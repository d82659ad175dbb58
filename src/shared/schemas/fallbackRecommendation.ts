/** What the failure advisor suggests when a tool keeps failing. */
export interface FallbackRecommendation {
  failedTool: string;
  reason: string;
  recommendation: string;
  suggestedTool?: string;
  suggestedActivation?: string;
}

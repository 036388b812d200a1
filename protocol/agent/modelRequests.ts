/** One request to a model, as it was sent: for whoever works on agents themselves. */
export interface ModelRequestRecord {
  /** ISO 8601. */
  at: string;
  /** The model's name for people. */
  model: string;
  tools: { name: string; description: string; inputSchema: Record<string, unknown> }[];
  /** The messages in the form that all services are given; of pictures only their size. */
  messages: { role: string; content: unknown }[];
}

export interface ModelRequestOperations {
  /** The last ones of a conversation, or of a subagent in it. None unless `NORVANE_DEVELOPER` is set. */
  readModelRequests(request: {
    sessionId: string;
    organizationId: string;
    subagentRunId?: string;
  }): Promise<ModelRequestRecord[]>;
}

/** What windows and backend say to each other about messages between people, and with their agents. */
export * from "./im/conversations.ts";
export * from "./im/messages.ts";
export * from "./im/agentReplies.ts";
export * from "./im/contacts.ts";
export * from "./im/events.ts";

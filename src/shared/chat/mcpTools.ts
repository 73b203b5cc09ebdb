/** The headers by which an outside agent's server names the agent and its list of tools. */
export const MCP_CLIENT_HEADER = 'X-Brindlewick-Mcp-Client'
export const MCP_TOOLS_HEADER = 'X-Brindlewick-Mcp-Tools'

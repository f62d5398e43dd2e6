/**
 * The path of the screen where Tavro AI is asked questions.
 */
export const ASK_ROUTE = "/halvek";

import { useState } from "react";
import { createRoot } from "react-dom/client";

/** The least that a page with React costs: what the real ones are compared with. */
function Empty() {
  const [count, setCount] = useState(0);
  return <button onClick={() => setCount(count + 1)}>{count}</button>;
}

createRoot(document.getElementById("root")!).render(<Empty />);

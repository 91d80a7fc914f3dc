import { useEffect } from "react";
import { importDirectConnection } from "./direct-import.tsx";

/** What belongs to the page as a whole and to no screen. */
export function useRootEffects() {
  useEffect(() => {
    void importDirectConnection();
  }, []);
}

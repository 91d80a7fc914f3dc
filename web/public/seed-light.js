// Stores the light theme, then shows "ok" once it is written.
localStorage.setItem("lumavane:theme_store", JSON.stringify({ state: { theme: "light" }, version: 0 }));
document.body.textContent = "ok";

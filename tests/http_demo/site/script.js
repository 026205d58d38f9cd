function greet(text) {
    document.getElementById("greeting").textContent = text.length + " characters: " + text;
}
